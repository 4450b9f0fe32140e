"""Draws the suite's small pictures as PNG files."""
import struct
import zlib

PAPER, BODY, FEEDER, SLOT, LAMP = (226, 231, 238), (70, 84, 104), (104, 120, 144), (34, 42, 54), (92, 200, 120)


def png(size, color_at):
    """A square picture, each point the mean of 3 x 3 samples of color_at(x, y), which take x and y from 0 to 1."""
    rows = bytearray()
    for row in range(size):
        rows.append(0)
        for column in range(size):
            total = [0, 0, 0, 0]
            for sample in range(9):
                color = color_at((column + (sample % 3 + 0.5) / 3) / size, (row + (sample // 3 + 0.5) / 3) / size)
                if color:
                    total = [t + c for t, c in zip(total, (*color, 1))]
            count = total[3]
            rows += bytes([*(t // count if count else 0 for t in total[:3]), 255 * count // 9])

    def chunk(kind, data):
        return struct.pack(">I", len(data)) + kind + data + struct.pack(">I", zlib.crc32(kind + data))

    return (b"\x89PNG\r\n\x1a\n" + chunk(b"IHDR", struct.pack(">IIBBBBB", size, size, 8, 6, 0, 0, 0))
            + chunk(b"IDAT", zlib.compress(bytes(rows), 9)) + chunk(b"IEND", b""))


def scanner(paper=PAPER):
    """A sheet-fed scanner with a document in its feeder."""
    def color_at(x, y):
        if abs(x - 0.86) < 0.025 and abs(y - 0.66) < 0.025:
            return LAMP
        if 0.18 < x < 0.82 and 0.80 < y < 0.83:
            return SLOT
        if 0.06 < x < 0.94 and 0.56 < y < 0.92:
            return BODY
        if 0.14 + (0.56 - y) * 0.15 < x < 0.86 - (0.56 - y) * 0.15 and 0.38 < y <= 0.56:
            return FEEDER
        if 0.27 < x < 0.73 and 0.06 < y <= 0.38:
            line = int((y - 0.06) / 0.04) % 2 == 1 and 0.33 < x < 0.67 and y > 0.1
            return tuple(part // 2 for part in paper) if line else paper
        return None
    return color_at


def tile(*stripes):
    """A sheet with vertical stripes of color: what a profile's picture shows."""
    def color_at(x, y):
        if not (0.1 < x < 0.9 and 0.06 < y < 0.94):
            return None
        if not (0.14 < x < 0.86 and 0.1 < y < 0.9):
            return SLOT
        return stripes[int((x - 0.14) / 0.72 * len(stripes))] if 0.3 < y < 0.7 else PAPER
    return color_at


def dot(color):
    return lambda x, y: color if (x - 0.5) ** 2 + (y - 0.5) ** 2 < 0.2 else None


def check(color):
    """A tick of two strokes."""
    def color_at(x, y):
        short = 0.15 < x < 0.42 and abs(y - (x + 0.35)) < 0.1
        long = 0.38 < x < 0.88 and abs(y - (1.16 - x)) < 0.1
        return color if short or long else None
    return color_at
