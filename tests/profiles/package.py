#!/usr/bin/env python3
"""Profile packages as another program sees them.

    package.py unpack PACKAGE FOLDER
    package.py pack PACKAGE [PATH CONTENT OFFSET]...     OFFSET is what the footer says, or "" for the true one
"""
import re
import sys
from pathlib import Path

COOKIE = b"*PROFILEPACKAGE*"


def item(kind, offset=None, size=None, path=None):
    lines = [f"<type>{kind}</type>"]
    lines += [] if offset is None else [f"<offset>{offset}</offset>", f"<bytes>{size}</bytes>"]
    lines += [] if path is None else [f"<path><![CDATA[{path}]]></path>"]
    return "\t<packageitem>\n" + "".join(f"\t\t{line}\n" for line in lines) + "\t</packageitem>\n"


def footer(items):
    return ("<packagelist>\n" + item("cookie", 0, len(COOKIE)) + "".join(items) + "</packagelist>\n\0").encode()


def pack(package, files):
    data, items = COOKIE, []
    for path, content, offset in files:
        items.append(item("file", offset or len(data), len(content.encode()), path))
        data += content.encode()
    package.write_bytes(data + footer(items))


def unpack(package, folder):
    """Also sees to it that the package is, byte for byte, what its items make."""
    whole = package.read_bytes()
    data, items = COOKIE, []
    folder.mkdir()
    for text in re.findall(r"<packageitem>(.*?)</packageitem>", whole[whole.rindex(b"<packagelist>"):].decode(), re.S)[1:]:
        path = re.search(r"CDATA\[(.*)]]", text)[1]
        if "<type>directory<" in text:
            (folder / path).mkdir()
            items.append(item("directory", path=path))
            continue
        content = whole[len(data):len(data) + int(re.search(r"<bytes>(\d+)", text)[1])]
        (folder / path).write_bytes(content)
        items.append(item("file", len(data), len(content), path))
        data += content
    assert whole == data + footer(items)


if sys.argv[1] == "pack":
    pack(Path(sys.argv[2]), zip(*[iter(sys.argv[3:])] * 3))
else:
    unpack(Path(sys.argv[2]), Path(sys.argv[3]))
