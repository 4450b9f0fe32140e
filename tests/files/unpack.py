"""Unpacks the suite's package files, slowly and by other means than the suite:  unpack.py PACKAGE FOLDER"""

import os
import struct
import sys


def runs(data):
    """Undoes the coding of runs."""
    out, at = bytearray(), 0
    while at + 1 < len(data):
        control = data[at]
        if control < 128:
            out += data[at + 1:at + 1 + control]
            at += 1 + control
        else:
            out += data[at + 1:at + 2] * (control - 128)
            at += 2
    return bytes(out)


def places(data):
    """Undoes the coding of bytes as places in a list."""
    recent, out = list(range(256)), bytearray()
    for place in data:
        byte = recent.pop(place)
        recent.insert(0, byte)
        out.append(byte)
    return bytes(out)


def rotations(last, index):
    """Undoes the transform: the rows sorted by their first byte tell how the block goes on."""
    order = sorted(range(len(last)), key=lambda row: last[row])  # stable
    out, row = bytearray(), order[index % len(last)]
    for _ in last:
        out.append(last[row])
        row = order[row]
    return bytes(out)


def stream(data):
    tag, header, blockheader, length = struct.unpack_from("<8sIIQ", data)
    assert tag == b"ZORCMP01"
    out, at = b"", header
    while at < len(data):
        method, index, original, packed = struct.unpack_from("<4I", data, at)
        at += blockheader
        block = data[at:at + packed]
        at += packed
        if method == 2:
            block = rotations(places(runs(block)), index)
        elif method == 3:
            block = runs(block)
        else:
            assert method == 0
        assert len(block) == original <= 65536
        out += block
    assert len(out) == length
    return out


def content(data):
    """A compressed file, and how many bytes it took."""
    tag, header, prefix, length, chunk = struct.unpack_from("<8sIIQI", data)
    assert (tag, header, prefix) == (b"ZORSPL01", 28, 4)
    if length < 2:
        assert chunk == 0 and struct.unpack_from("<I", data, header)[0] == length
        return data[header + prefix:header + prefix + length], header + prefix + length
    assert chunk == 32 << 20
    out, at = b"", header
    while len(out) < length:
        size, = struct.unpack_from("<I", data, at)
        out += stream(data[at + prefix:at + prefix + size])
        at += prefix + size
    assert len(out) == length
    return out, at


def package(data, folder):
    tag, header, itemheader, _ = struct.unpack_from("<8sIIQ", data)
    assert (tag, header, itemheader) == (b"ZORPKG01", 24, 304)
    at = header
    while at < len(data):
        size, name, kind, _ = struct.unpack_from("<Q256sII", data, at)
        path = os.path.join(folder, name.split(b"\0")[0].decode())
        at += itemheader
        if kind == 1:
            os.makedirs(path, exist_ok=True)
        else:
            text, length = content(data[at:at + size]) if size else (b"", 0)
            assert length == size
            with open(path, "wb") as file:
                file.write(text)
        at += size
    assert at == len(data)


if __name__ == "__main__":
    with open(sys.argv[1], "rb") as source:
        package(source.read(), sys.argv[2])
