#!/usr/bin/env python3
"""Gives a linked program or library its resource container: its read-only files, read by COsResource.

    attach_resources.py FILE FOLDER [OUTPUT]

FOLDER holds the resources, one file each, and names.txt with their order. The container becomes the section .zorzorzor
of FILE, or of its copy OUTPUT. It is written behind everything else in the file, symbol tables too: the reader looks
only at the end of a file.
"""
import os
import struct
import sys
from pathlib import Path

SECTION, TRAILER = b".zorzorzor", b"@!@zor@!@"
SLOTS, ENTRY = 64, struct.Struct("<32sQQQ")      # name, offset, size, flags
HEADER = struct.Struct("<IIQQQQIIQQ")            # one section header of a 64-bit ELF file


def container(folder):
    """The blobs, then a directory of 64 entries whose last one is the trailer and whose used ones stand before it."""
    names = (folder / "names.txt").read_text().split()
    if len(names) > SLOTS - 2:
        sys.exit(f"attach_resources: {len(names)} resources, room for {SLOTS - 2}")
    blobs, entries = b"", []
    for name in names:
        blob = (folder / name).read_bytes()
        entries.append(ENTRY.pack(name.encode(), len(blobs), len(blob), 0))
        blobs += blob
    size = len(blobs) + SLOTS * ENTRY.size
    entries.append(ENTRY.pack(TRAILER, 0, size, 1))  # 1: offsets count from the container's start
    return blobs + bytes((SLOTS - len(entries)) * ENTRY.size) + b"".join(entries)


def attach(elf, content):
    if elf[:6] != b"\x7fELF\x02\x01":
        sys.exit("attach_resources: not a 64-bit little-endian ELF file")
    for marker in (SECTION, TRAILER):
        if marker in elf:
            sys.exit(f"attach_resources: the file holds {marker.decode()} already; the reader would take that one")
    headers_at, = struct.unpack_from("<Q", elf, 40)
    count, names_index = struct.unpack_from("<HH", elf, 60)
    headers = [list(HEADER.unpack_from(elf, headers_at + i * HEADER.size)) for i in range(count)]
    names = headers[names_index]
    name_table = elf[names[4]:names[4] + names[5]]

    content_at = len(elf)
    headers.append([len(name_table), 1, 0, 0, content_at, len(content), 0, 0, 1, 0])  # bits that are never loaded
    name_table += SECTION + b"\0"
    names[4], names[5] = content_at + len(content), len(name_table)
    elf += content + name_table
    elf += bytes(-len(elf) % 8)
    struct.pack_into("<Q", elf, 40, len(elf))
    struct.pack_into("<H", elf, 60, len(headers))
    return elf + b"".join(HEADER.pack(*header) for header in headers)


def main():
    source, folder = Path(sys.argv[1]), Path(sys.argv[2])
    target = Path(sys.argv[3]) if len(sys.argv) > 3 else source
    target.parent.mkdir(parents=True, exist_ok=True)
    # Renamed over the old file: a process that has that one open keeps it.
    fresh = target.with_name(target.name + ".new")
    fresh.write_bytes(attach(bytearray(source.read_bytes()), container(folder)))
    os.chmod(fresh, source.stat().st_mode)
    os.replace(fresh, target)


if __name__ == "__main__":
    main()
