#!/usr/bin/env python3
"""Writes everything that is derived from the catalogue in db/data: headers, lists for the compiler, resources.

    gen_modeldata.py OUTPUT_FOLDER

Run by CMake when the catalogue or this script changes. Files whose content stays the same are left untouched, so that
nothing is compiled again.
"""
import csv
import sys
from pathlib import Path
from typing import NamedTuple

ROOT = Path(__file__).resolve().parent.parent
DATA = ROOT / "db" / "data"

BINS = ["SEARCH", "MACHINE", "BITONAL_FRONT", "BITONAL_REAR", "COLOR_FRONT", "COLOR_REAR"]
ACCESS = ["UNDEFINED", "DISABLED", "HIDDEN", "READONLY", "READWRITE", "DISABLEDRW", "HIDDENRW", "HIDDENRO", "ENABLED"]
DEVICEDATA = {"NONE": 0x0, "SETTINGS": 0x4, "STAMP": 0x40}
GROUPS = {
    "MACHINE": 0x1, "PRINTER": 0x2, "IMAGEADDRESS": 0x4, "MULTIFEED": 0x8, "BATCH": 0x10, "PATCH": 0x20,
    "FUNCTIONKEY": 0x40, "DUALSTACKING": 0x80, "FEEDER": 0x100, "IMAGEFORMAT": 0x200, "GEOMETRY": 0x400,
    "ENHANCEMENT": 0x800, "DROPOUT": 0x1000, "COLOR": 0x2000, "BARCODE": 0x4000, "DIAGNOSTIC": 0x20000,
    "METER": 0x40000, "RUNTIME": 0x1000000, "DEVICE": 0x2000000, "STAMP": 0x40000000,
}


class Value(NamedTuple):
    number: int
    symbol: str
    keyword: str


class Capability(NamedTuple):
    id: int
    symbol: str      # DB_ID_...
    item: str        # class of its item
    kind: str        # enumeration, range, string
    level: str       # machine, camera, window
    group: str
    keyword: str     # towards scanner, user interface and labels; may be empty
    driver: str      # in host tasks and profiles; may be empty
    values: list

    @property
    def name(self):
        return self.symbol.removeprefix("DB_ID_")


def read_table(name):
    with open(DATA / name, encoding="utf-8", newline="") as file:
        return list(csv.DictReader(file, delimiter="\t", quoting=csv.QUOTE_NONE))


def read_capabilities():
    capabilities = []
    for row in read_table("capabilities.tsv"):
        values = []
        for text in (row["values"] or "").split():
            number, symbol, keyword = text.split(":", 2)
            values.append(Value(int(number), symbol, keyword))
        capabilities.append(Capability(int(row["id"]), row["symbol"], row["class"], row["kind"], row["level"],
                                       row["group"], row["keyword_c"] or "", row["keyword_l"] or "", values))
    return capabilities


def language_name(row):
    """The language's name in the enumerations; aliases of scanning interfaces have no documentation name."""
    return (row["documentation"] or row["lexicon"]).upper()


# --- headers ---------------------------------------------------------------------------------------------------------
# The source compiler reads both headers line by line: one name per line, a blank before "=", a plain number after it.

def enum(name, entries):
    lines = [f"enum {name} : int32_t {{"]
    lines += [f"    {symbol} = {value}," for symbol, value in entries]
    return lines + ["};", ""]


HEADER = ["#pragma once", "// Generated from db/data by tools/gen_modeldata.py. Change the catalogue, not this file.", "",
          "#include <cstdint>", ""]


def locale_header(languages):
    entries = [("OS_LANGUAGE_NONE", 0)]
    entries += [(f"OS_LANGUAGE_{language_name(row)}", row["row"]) for row in languages[1:-1]]
    entries += [("OS_LANGUAGE_LAST", languages[-1]["row"])]
    return "\n".join(HEADER + enum("EOSLANGUAGE", entries))


def locale_rows(languages):
    lines = ["// Generated from db/data/languages.tsv by tools/gen_modeldata.py. Change the catalogue, not this file.",
             "// OS_LANGUAGE_ROW(neutral row, lexicon name, locale names, documentation name, ISO name, TWAIN code, right to left)"]
    for row in languages:
        texts = ", ".join(f'"{row[column]}"' for column in ("lexicon", "locales", "documentation", "iso"))
        lines.append(f'OS_LANGUAGE_ROW({row["neutral"]}, {texts}, {row["twain"]}, {int(row["rtl"] == "yes")})')
    return "\n".join(lines + [""])


def database_header(capabilities):
    lines = HEADER + ['#include "os/built/os_coslocale.h"', ""]
    entries = [("DB_ID_UNDEFINED", 0)] + [(c.symbol, c.id) for c in capabilities] + [("DB_ID_LAST", 320)]
    lines += enum("EDBID", entries)
    for c in capabilities:
        if c.name == "LANGUAGE":
            entries = [(v.symbol, "OS_LANGUAGE_" + v.symbol.removeprefix("DB_ID_LANGUAGE_ENUM_")) for v in c.values]
        else:
            # Some capabilities share the symbols of another one, which defines them.
            entries = [(v.symbol, v.number) for v in c.values if v.symbol.startswith(c.symbol + "_ENUM_")]
        if entries:
            lines += enum("EDBID_" + c.name, entries)
    lines += enum("EDBBIN", [("DB_BIN_" + name, number) for number, name in enumerate(BINS)])
    lines[-2:-2] = ["    DB_BIN_LAST"]  # without a comma: the reader would take it for a part of the name
    lines += enum("EDBDATATYPE", [("DB_DATATYPE_LONG", 1), ("DB_DATATYPE_STRING", 2)])
    lines += enum("EDBCONTAINERTYPE", [("DB_CONTAINERTYPE_RANGE", 1), ("DB_CONTAINERTYPE_ENUM", 2),
                                       ("DB_CONTAINERTYPE_STRING", 3)])
    lines += enum("EDBACCESS", [("DB_ACCESS_" + name, number) for number, name in enumerate(ACCESS)])
    lines += enum("EDBDEVICEDATA", [("DB_DEVICEDATA_" + name, f"{bits:#x}") for name, bits in DEVICEDATA.items()])
    lines += enum("EDBGROUP", [("DB_GROUP_" + name, f"{bits:#x}") for name, bits in GROUPS.items()])
    return "\n".join(lines)


# --- output ----------------------------------------------------------------------------------------------------------

def write(path, content):
    if isinstance(content, str):
        content = content.encode()
    if path.is_file() and path.read_bytes() == content:
        return
    path.parent.mkdir(parents=True, exist_ok=True)
    path.write_bytes(content)


def main():
    output = Path(sys.argv[1])
    capabilities = read_capabilities()
    languages = read_table("languages.tsv")
    write(output / "os/built/os_coslocale.h", locale_header(languages))
    write(output / "os/built/os_coslocale_rows.inc", locale_rows(languages))
    write(output / "db/built/db_def.h", database_header(capabilities))


if __name__ == "__main__":
    main()
