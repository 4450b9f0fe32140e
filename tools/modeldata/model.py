"""The demonstration model's installed files: profiles with their pictures, stamp graphics, constants.

Its inquiries and settings name values by their keywords; a keyword that the catalogue doesn't know ends the run."""
import re
import sys

from . import pictures, sources
from .catalogue import ROOT, read_table

MODELS = ROOT / "sim" / "models"
BLACK, WHITE, GRAY = (20, 20, 20), (255, 255, 255), (150, 150, 150)
PICTURES = {
    "default.png": pictures.tile(WHITE, GRAY, BLACK),
    "bitonaldocument.png": pictures.tile(BLACK, WHITE, BLACK, WHITE, BLACK),
    "graydocument.png": pictures.tile(WHITE, (200, 200, 200), GRAY, (90, 90, 90), BLACK),
    "colordocument.png": pictures.tile((206, 60, 52), (235, 178, 40), (72, 160, 84), (52, 110, 196), (130, 70, 160)),
}
STAMPS = {"checked.png": pictures.check((60, 150, 80)), "urgent.png": pictures.dot((200, 50, 45))}
CONSTANTS = "; Read by every program of the suite; see COsCfg::SysConstGetValue for what can stand here.\n"


def by_keyword(catalogue):
    known = {}
    for capability in catalogue.capabilities:
        for keyword in {capability.driver, capability.keyword} - {""}:
            known.setdefault(keyword, capability)
    return known


def profiles(catalogue):
    known = by_keyword(catalogue)
    settings = {}
    for row in read_table("profiles.tsv", MODELS):
        capability = known.get(row["keyword"])
        if not capability or capability.values and row["value"] not in {v.keyword for v in capability.values}:
            sys.exit(f"profiles.tsv: {row['keyword']} has no value {row['value']}")
        profile = settings.setdefault((row["profile"], row["id"], row["picture"]), {})
        profile.setdefault((capability.id, capability.driver), []).append((row["bin"], row["value"]))
    documents = {}
    for (name, profile_id, picture), chosen in settings.items():
        lines = ["<profile>", "\t<header>"]
        lines += [sources.profile_header(catalogue, name, "01000000", "profilenormalsave", profile_id, picture, "\t\t")[:-1]]
        lines += ["\t</header>", "\t<database>"]
        for (_, keyword), values in sorted(chosen.items()):
            lines += [f"\t\t<d i='{keyword}'>"]
            for bin_name, value in values:
                tag = bin_name if bin_name == "m" else bin_name + "00"
                lines += [f"\t\t\t<{tag}>{value}</{tag}>"]
            lines += ["\t\t</d>"]
        documents[f"{profile_id}.profile"] = "\n".join(lines + ["\t</database>", "</profile>", ""])
    return documents


def check_inquiries(catalogue):
    known = by_keyword(catalogue)
    for path in sorted(MODELS.glob("*.xml")):
        for keyword, values in re.findall(r"<enum><id>(.*?)</id>(.*?)</enum>", path.read_text()):
            capability = known.get(keyword)
            unknown = set(re.findall("<value>(.*?)</value>", values)) - {v.keyword for v in capability.values or []} \
                if capability else None
            if unknown:
                sys.exit(f"{path.name}: {keyword} has no value {', '.join(sorted(unknown))}")


def installed_files(catalogue):
    """{path below the brand's folder: content}"""
    check_inquiries(catalogue)
    files = {"common/const.ini": CONSTANTS}
    library = "zor_pilvo/lib/"
    for name, document in profiles(catalogue).items():
        files[f"{library}profiles/{name}"] = document
    for name, picture in PICTURES.items():
        files[f"{library}profiles/{name}"] = pictures.png(64, picture)
    for name, picture in STAMPS.items():
        files[f"{library}profiles/stamps/{name}"] = pictures.png(64, picture)
    return files
