"""The read-only files that each program and the driver carry, by name and in the order of their container."""
import re

from . import pictures, sources
from .catalogue import ROOT, read_columns, read_table

# Eight digits: major, minor, build, revision. The first blob of every container is one of these.
VERSIONS = {"driver": "01000000", "velmond": "01070000", "tarnix": "01000000"}


def brand(catalogue):
    elements = "".join(f"\t<{key}>{value}</{key}>\r\n" for key, value in catalogue.brand.items())
    return f"<brand>\r\n{elements}</brand>\r\n"


def model_configuration(catalogue):
    """What is true of a model whatever its scanner reports. An element is found by its text: tags without attributes."""
    lines = ["<dbconfig>", "<common>", "<reportinquiry>",
             "<string><id>vizidrivername</id><value>zor_pilvo.pxn</value></string>",
             "<string><id>uinewlayout</id><value></value></string>",
             "<enum><id>componenttab</id><value>level2.5</value></enum>",
             "<enum><id>eolmode</id><value>eolmode1</value></enum>",
             "<range><id>zoomtofitwidth</id><rangemax>17700</rangemax></range>",
             "<supported><id>documentmediatypeperside</id><id>imagetest</id></supported>", "</reportinquiry>", "</common>"]
    for model in catalogue.models:
        lines += [f"<{model['name']}>", "<reportinquiry>",
                  f"<string><id>modelnamedialog</id><value>{model['display']}</value></string>"]
        if model["elevator"] == "yes":
            lines += ["<enum><id>papersourcedefault</id><value>elevator500</value></enum>",
                      "<enum><id>papersourcedefaultflatbed</id><value>elevator500flatbed</value></enum>"]
        large = "<id>largeimages</id>" if model["largeimages"] == "yes" else ""
        lines += [f"<supported><id>zirivimageformatbw</id><id>uiskipresourcebeginend</id>{large}</supported>",
                  "</reportinquiry>"]
        if model["elevator"] == "yes":
            lines += ["<db><enum id='DB_ID_HALFTONES'><bin id='DB_BIN_BITONAL_FRONT'>"
                      "<default>DB_ID_HALFTONES_ENUM_AUTOATPBASIC</default></bin></enum></db>"]
        lines += [f"</{model['name']}>"]
    return "\n".join(lines + ["</dbconfig>", ""])


def prompts():
    """The console texts of tarnix, which reads them as they are."""
    folder = ROOT / "apps" / "tarnix"
    languages = read_columns("prompts.tsv", folder)[2:]  # behind the key and its comment
    lines = ["<labels>"]
    for row in read_table("prompts.tsv", folder):
        lines += ["<item>", f"\t<label>{row['key']}</label>", f"\t<comment>{row['comment']}</comment>"]
        lines += [f"\t<{language}><![CDATA[{row[language]}]]></{language}>" for language in languages]
        lines += ["</item>"]
    return "\n".join(lines + ["</labels>", ""])


def of_driver(catalogue, everything):
    return {
        "VERSIONSIMPLE": VERSIONS["driver"],
        "DATABASE": sources.database_form(catalogue, everything),
        "SCANNERSMALL": pictures.png(48, pictures.scanner()),
        "SCANNERLARGE": pictures.png(256, pictures.scanner()),
        "DBCONFIG": model_configuration(catalogue),
        "BRAND": brand(catalogue),
        "VERSION": VERSIONS["driver"],
        "LOOKUP": sources.lookup_form(catalogue),
        "LABELS": sources.labels_form(catalogue),
    }


def of_velmond(catalogue):
    return {
        "VERSION": VERSIONS["velmond"],
        "ACTIVESESSION": (ROOT / "apps/velmond/activesession.sh").read_text(),
        "BRAND": brand(catalogue),
    }


def of_tarnix(catalogue):
    return {
        "VERSIONSIMPLE": VERSIONS["tarnix"],
        "TARNIX": (ROOT / "apps/tarnix/tarnix.xml").read_text(),
        "VERSION": VERSIONS["tarnix"],
        "LABELS": prompts(),
        "BRAND": brand(catalogue),
    }


def of_test(catalogue):
    """For the test programs of the framework."""
    return {"VERSION": VERSIONS["driver"], "BRAND": brand(catalogue)}


# What a setting's rule sends besides the setting itself or in its place.
SENT_BY_RULES = ["adftimeoutfirstpage range", "snaptosizelist string", "autocolordetect string",
                 "printerwritesequence1 string", "printerwritesequence2 string", "printerwritesequence3 string",
                 "stampgraphicfilename string"]


def scanner_settings(catalogue):
    """What every scanner of the family understands: a line with keyword, kind and values for each setting."""
    lines = list(SENT_BY_RULES)
    told = {line.split()[0] for line in lines}
    for symbol, (device, bins) in catalogue.records(everything=False).items():
        capability = catalogue.by_symbol[symbol]
        if device == "NONE" or not capability.keyword or capability.keyword in told:
            continue
        numbers = {number for b in bins for number in b.values}
        values = [value.keyword for value in capability.values if value.number in numbers]
        lines.append(" ".join([capability.keyword, capability.kind, *values]))
    return "\n".join(lines + [""])


def of_device(catalogue):
    """For the simulated scanner module."""
    return {"VERSION": "01000000",
            "SETTINGS": scanner_settings(catalogue),
            **{name.upper(): (ROOT / f"sim/models/{name}.xml").read_text() for name in ("feeder", "everything", "flatbed")},
            "DEVICECONFIG": (ROOT / "sim/models/deviceconfig.xml").read_text()}


def of_legacy_device(catalogue):
    """For a model whose library reports the buttons itself: it has only USB, and no pipes for an event channel."""
    files = of_device(catalogue)
    text = re.sub(r"\t*<device>.*?</device>\n", lambda device: device[0] if "<usb>" in device[0] else "",
                  files["DEVICECONFIG"], flags=re.DOTALL)
    return {**files, "DEVICECONFIG": re.sub(r"\t*<pipe>.*INTERRUPT.*</pipe>\n", "", text)}
