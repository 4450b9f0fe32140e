"""The generated C++: numbers, tables and the classes of the capability items."""
import sys

from .catalogue import ACCESS, BINS, DEVICEDATA, GROUPS, KINDS, ROOT, language_name

NOTE = "// Generated from db/data by tools/gen_modeldata.py. Change the catalogue, not this file."
HEADER = ["#pragma once", NOTE, ""]

# The operations that an item may have of its own, as their kind declares them.
OPERATIONS = {
    "FixDefault": "EDBSTS FixDefault()",
    "FixCurrent": "EDBSTS FixCurrent()",
    "FixAccess": "EDBSTS FixAccess()",
    "Validate": "EDBSTS Validate(EDBID_WINDOW window, {value})",
    "MakeXml": "void MakeXml(long value, EDBDEVICEDATA mask)",
    "Compare": "int Compare(long a, long b)",
    "Copy": "void Copy(long value)",
    "Reset": "void Reset()",
}


def enum(name, entries):
    """The source compiler reads the enumerations line by line: one name, a blank before "=", a plain number after it."""
    lines = [f"enum {name} : int32_t {{"]
    lines += [f"    {symbol} = {value}," for symbol, value in entries]
    return lines + ["};", ""]


def locale_header(catalogue):
    languages = catalogue.languages
    entries = [("OS_LANGUAGE_NONE", 0)]
    entries += [(f"OS_LANGUAGE_{language_name(row)}", row["row"]) for row in languages[1:-1]]
    entries += [("OS_LANGUAGE_LAST", languages[-1]["row"])]
    return "\n".join(HEADER + ["#include <cstdint>", ""] + enum("EOSLANGUAGE", entries))


def locale_rows(catalogue):
    lines = [NOTE, "// OS_LANGUAGE_ROW(neutral row, lexicon name, locale names, documentation name, ISO name, TWAIN code, "
                   "right to left)"]
    for row in catalogue.languages:
        texts = ", ".join(f'"{row[column]}"' for column in ("lexicon", "locales", "documentation", "iso"))
        lines.append(f'OS_LANGUAGE_ROW({row["neutral"]}, {texts}, {row["twain"]}, {int(row["rtl"] == "yes")})')
    return "\n".join(lines + [""])


def brand_header(catalogue):
    """What a module without a brand resource goes by."""
    elements = "".join(f"<{key}><![CDATA[{value}]]></{key}>" for key, value in catalogue.brand.items())
    return "\n".join(HEADER + [f'inline constexpr char kOsBrandDefault[] = "<brand>{elements}</brand>";', ""])


def database_header(catalogue):
    lines = HEADER + ["#include <cstdint>", "", '#include "os/built/os_coslocale.h"', ""]
    end = max(c.id for c in catalogue.capabilities) + 1
    entries = [("DB_ID_UNDEFINED", 0)] + [(c.symbol, c.id) for c in catalogue.capabilities] + [("DB_ID_LAST", end)]
    lines += enum("EDBID", entries)
    for c in catalogue.capabilities:
        if c.name == "LANGUAGE":
            entries = [(v.symbol, "OS_LANGUAGE_" + v.symbol.removeprefix("DB_ID_LANGUAGE_ENUM_")) for v in c.values]
        else:
            # Some capabilities share the symbols of another one, which defines them.
            entries = [(v.symbol, v.number) for v in c.values if v.symbol.startswith(c.symbol + "_ENUM_")]
        if entries:
            lines += enum("EDBID_" + c.name, entries)
    lines += enum("EDBBIN", [("DB_BIN_" + name, number) for number, name in enumerate(BINS)])
    lines[-2:-2] = ["    DB_BIN_LAST"]  # without a comma: the source compiler would take it for a part of the name
    lines += enum("EDBDATATYPE", [("DB_DATATYPE_LONG", 1), ("DB_DATATYPE_STRING", 2)])
    lines += enum("EDBCONTAINERTYPE", [("DB_CONTAINERTYPE_RANGE", 1), ("DB_CONTAINERTYPE_ENUM", 2),
                                       ("DB_CONTAINERTYPE_STRING", 3)])
    lines += enum("EDBACCESS", [("DB_ACCESS_" + name, number) for number, name in enumerate(ACCESS)])
    lines += enum("EDBDEVICEDATA", [("DB_DEVICEDATA_" + name, f"{bits:#x}") for name, bits in DEVICEDATA.items()])
    lines += enum("EDBGROUP", [("DB_GROUP_" + name, f"{bits:#x}") for name, bits in GROUPS.items()])
    return "\n".join(lines)


def level_list(catalogue, level):
    """The items of one level in the order in which a database makes and deletes them."""
    lines = [NOTE, "// X(id, class of the item, its kind)"]
    lines += [f"X({c.symbol}, {c.item}, {KINDS[c.kind]})" for c in catalogue.level(level)]
    return "\n".join(lines + [""])


def items_header(catalogue):
    """One class per capability, with the operations of its own that the catalogue lists."""
    units = {path.stem for path in (ROOT / "db" / "items").glob("*/db_id_*.cpp")}
    lines = HEADER + ["// The items: what each capability does beyond its kind.", "",
                      '#include "db/core/settings/db_cdbenum.h"', '#include "db/core/settings/db_cdbrange.h"',
                      '#include "db/core/settings/db_cdbstring.h"', ""]
    for c in catalogue.capabilities:
        kind = KINDS[c.kind]
        lines += [f"class {c.item} : public {kind} {{", "public:"]
        lines += [f"    {c.item}() : {kind}({'false' if c.kind == 'enumeration' else ''}) {{}}"]
        if c.operations and c.symbol.lower() not in units:
            sys.exit(f"capabilities.tsv: {c.symbol} lists {' '.join(c.operations)}: write db/items/<family>/{c.symbol.lower()}.cpp")
        for operation in c.operations:
            if operation == "MakeXml":
                lines += [f"    using {kind}::MakeXml;"]
            declaration = OPERATIONS[operation].format(value="const char* text" if c.kind == "string" else "int value")
            lines += [f"    {declaration} override;"]
        lines += ["};", ""]
    return "\n".join(lines)
