"""Reads the tables in db/data: the one place where capabilities, their values, languages, labels and models are listed."""
import csv
import re
import sys
from collections import Counter
from functools import cached_property
from pathlib import Path
from typing import NamedTuple

ROOT = Path(__file__).resolve().parents[2]
DATA = ROOT / "db" / "data"

BINS = ["SEARCH", "MACHINE", "BITONAL_FRONT", "BITONAL_REAR", "COLOR_FRONT", "COLOR_REAR"]
BIN_SYMBOLS = {"M": "MACHINE", "BF": "BITONAL_FRONT", "CF": "COLOR_FRONT"}
ACCESS = ["UNDEFINED", "DISABLED", "HIDDEN", "READONLY", "READWRITE", "DISABLEDRW", "HIDDENRW", "HIDDENRO", "ENABLED"]
DEVICEDATA = {"NONE": 0x0, "SETTINGS": 0x4, "STAMP": 0x40}
GROUPS = {
    "MACHINE": 0x1, "PRINTER": 0x2, "IMAGEADDRESS": 0x4, "MULTIFEED": 0x8, "BATCH": 0x10, "PATCH": 0x20,
    "FUNCTIONKEY": 0x40, "DUALSTACKING": 0x80, "FEEDER": 0x100, "IMAGEFORMAT": 0x200, "GEOMETRY": 0x400,
    "ENHANCEMENT": 0x800, "DROPOUT": 0x1000, "COLOR": 0x2000, "BARCODE": 0x4000, "DIAGNOSTIC": 0x20000,
    "METER": 0x40000, "RUNTIME": 0x1000000, "DEVICE": 0x2000000, "STAMP": 0x40000000,
}
KINDS = {"enumeration": "CDbEnum", "range": "CDbRange", "string": "CDbString"}

# Settings whose values are named by the scanner or the language itself, or are shown to nobody.
NAMED_OTHERWISE = {"ecdo", "ecdocustom", "language", "windowenum", "windowtag"}

COMMAS = {"ar_arb": "، ", "ch_chn": "，", "ch_twn": "，", "jp_jpn": "、"}


class Value(NamedTuple):
    number: int
    symbol: str
    keyword: str


class Capability(NamedTuple):
    """A row of capabilities.tsv, without its notes for whoever changes the table."""
    id: int
    symbol: str        # DB_ID_...
    item: str          # class of its item
    kind: str          # enumeration, range, string
    level: str         # machine, camera, window
    order: int         # in which the items of a level are made
    group: str
    keyword: str       # towards scanner, user interface and labels; may be empty
    driver: str        # in host tasks and profiles; may be empty
    operations: list   # that its item has of its own
    guide: str         # what docs/settings.md says of it, where its name leaves one guessing
    values: list

    @property
    def name(self):
        return self.symbol.removeprefix("DB_ID_")


class Bin(NamedTuple):
    """What the built-in default database holds for one capability in one bin."""
    name: str          # M, BF, CF
    access: str
    default: str
    values: list       # of an enumeration
    limits: dict       # of a range or string


def read_table(name, folder=DATA):
    with open(folder / name, encoding="utf-8", newline="") as file:
        rows = list(csv.DictReader(file, delimiter="\t", quoting=csv.QUOTE_NONE))
    for number, row in enumerate(rows, start=2):
        if None in row:
            sys.exit(f"{name}, line {number}: too many columns")
    return [{column: value or "" for column, value in row.items()} for row in rows]


def read_columns(name, folder=DATA):
    with open(folder / name, encoding="utf-8") as file:
        return file.readline().rstrip("\n").split("\t")


def check(table, row, **columns):
    """Ends with a message where the row has something else in a column than what is known."""
    for column, known in columns.items():
        if row[column] not in known:
            sys.exit(f"{table}: {row['symbol']}: there is no {column} {row[column]!r}")


# Languages of the driver's labels, in their fixed order; the first is the one that the texts are written in.
LABEL_LANGUAGES = read_columns("texts.tsv")


class Catalogue:
    @cached_property
    def capabilities(self):
        capabilities = []
        for row in read_table("capabilities.tsv"):
            check("capabilities.tsv", row, kind=KINDS, level=("machine", "camera", "window"), group=GROUPS)
            values = []
            for text in row["values"].split():
                number, symbol, keyword = text.split(":", 2)
                values.append(Value(int(number), symbol, keyword))
            capabilities.append(Capability(
                int(row["id"]), row["symbol"], row["class"], row["kind"], row["level"], int(row["order"]), row["group"],
                row["keyword_c"], row["keyword_l"], row["operations"].split(), row["guide"], values))
        for name, numbers in (("id", [c.id for c in capabilities]), ("order", [(c.level, c.order) for c in capabilities])):
            if twice := [number for number, count in Counter(numbers).items() if count > 1]:
                sys.exit(f"capabilities.tsv: two settings have the {name} {twice[0]}")
        return capabilities

    @cached_property
    def by_symbol(self):
        return {capability.symbol: capability for capability in self.capabilities}

    def level(self, name):
        return sorted((c for c in self.capabilities if c.level == name), key=lambda c: c.order)

    @cached_property
    def languages(self):
        """Rows of all languages. The first is no language, the last ends the table."""
        return read_table("languages.tsv")

    @cached_property
    def models(self):
        return read_table("models.tsv")

    @cached_property
    def brand(self):
        return {row["key"]: row["value"] for row in read_table("brand.tsv")}

    def records(self, everything):
        """{symbol: (device data, [Bin])} of the built-in default database, in its order."""
        records = {}
        for row in read_table("dbrecords.tsv"):
            if row["set"] != "product" and not everything:
                continue
            check("dbrecords.tsv", row, symbol=self.by_symbol, device=DEVICEDATA, access=ACCESS)
            capability = self.by_symbol[row["symbol"]]
            check("dbrecords.tsv", row, bin=("M",) if capability.level == "machine" else ("BF", "CF"))
            values, limits = [], {}
            if capability.kind == "enumeration":
                numbers = row["values"].split()
                check("dbrecords.tsv", row, default=numbers)
                if unnamed := set(numbers) - {str(value.number) for value in capability.values}:
                    sys.exit(f"dbrecords.tsv: {row['symbol']}: capabilities.tsv names no value {unnamed.pop()}")
                values = [int(number) for number in numbers]
            else:
                limits = dict(part.split("=") for part in row["values"].split())
            records.setdefault(row["symbol"], (row["device"], []))[1].append(
                Bin(row["bin"], row["access"], row["default"], values, limits))
        if everything and (missing := [symbol for symbol in self.by_symbol if symbol not in records]):
            sys.exit(f"dbrecords.tsv: no rows for {', '.join(missing)}")
        return records

    @cached_property
    def texts(self):
        texts = {row["en_usa"]: row for row in read_table("texts.tsv")}
        for text, row in texts.items():
            if missing := [language for language in LABEL_LANGUAGES if not row[language].strip()]:
                sys.exit(f"texts.tsv: {text!r} has no text in {', '.join(missing)}")
        return texts

    def translate(self, text):
        """{language: text}. A part in braces is the same in every language, and parts between commas are texts of their
        own, unless the whole one is listed."""
        same = re.findall(r"\{(.*?)\}", text)
        pattern = re.sub(r"\{.*?\}", "{}", text)
        parts = [pattern] if pattern in self.texts or pattern == "{}" else pattern.split(", ")
        missing = [part for part in parts if part != "{}" and part not in self.texts]
        if missing:
            sys.exit(f"texts.tsv: no translations of {missing}")
        return {language: COMMAS.get(language, ", ").join(
                    part if part == "{}" else self.texts[part][language] for part in parts).format(*same)
                for language in LABEL_LANGUAGES}

    @cached_property
    def labels(self):
        """(key, comment, texts in the order of the languages)"""
        rows = read_table("labels.tsv")
        keys = {row["key"] for row in rows}
        if missing := [key for key in self.shown_keys() if key not in keys]:
            sys.exit(f"labels.tsv: no labels for {', '.join(missing)}")
        return [(row["key"], row["comment"], list(self.translate(row["text"]).values())) for row in rows]

    def shown_keys(self):
        """Those of the shipped driver's settings and of their values, also of values that only some scanner offers."""
        for symbol in self.records(everything=False):
            capability = self.by_symbol[symbol]
            if capability.keyword:
                yield capability.keyword
                if capability.keyword not in NAMED_OTHERWISE:
                    yield from (f"enum_{capability.keyword}_{value.keyword}" for value in capability.values)


def language_name(row):
    """The language's name in the enumerations; aliases of scanning interfaces have no documentation name."""
    return (row["documentation"] or row["lexicon"]).upper()
