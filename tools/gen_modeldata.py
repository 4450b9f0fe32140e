#!/usr/bin/env python3
"""Writes everything that is derived from the catalogue in db/data: headers, lists for the compiler, resources.

    gen_modeldata.py OUTPUT_FOLDER MODEL_FOLDER
    gen_modeldata.py --docs                      writes docs/settings.md

MODEL_FOLDER receives the files that are installed with the demonstration model, laid out as below the brand's folder.

Run by CMake when the catalogue or this script changes. Files whose content stays the same are left untouched, so that
nothing is compiled again.
"""
import sys
from pathlib import Path

sys.dont_write_bytecode = True

from modeldata import guide, headers, model, resources, sources  # noqa: E402
from modeldata.catalogue import ROOT, Catalogue  # noqa: E402


def write(path, content):
    if isinstance(content, str):
        content = content.encode()
    if path.is_file() and path.read_bytes() == content:
        return
    path.parent.mkdir(parents=True, exist_ok=True)
    path.write_bytes(content)


def main():
    catalogue = Catalogue()
    settings = ROOT / "docs" / "settings.md"
    if sys.argv[1:] == ["--docs"]:
        return write(settings, guide.settings(catalogue))
    if len(sys.argv) != 3 or sys.argv[1].startswith("-"):
        sys.exit(__doc__)
    if settings.read_text(encoding="utf-8") != guide.settings(catalogue):
        sys.exit("docs/settings.md is out of date: run tools/gen_modeldata.py --docs")

    output = Path(sys.argv[1])
    write(output / "os/built/os_coslocale.h", headers.locale_header(catalogue))
    write(output / "os/built/os_coslocale_rows.inc", headers.locale_rows(catalogue))
    write(output / "os/built/os_brand.h", headers.brand_header(catalogue))
    write(output / "db/built/db_def.h", headers.database_header(catalogue))
    for level in ("machine", "camera", "window"):
        write(output / f"db/built/db_items_{level}.inc", headers.level_list(catalogue, level))
    write(output / "db/built/db_items.h", headers.items_header(catalogue))

    write(output / "dez/lookup.dez", sources.lookup_source(catalogue))
    write(output / "dez/labels.dez", sources.labels_source(catalogue))
    write(output / "dez/database.dez", sources.database_source(catalogue, everything=False))
    carried = {
        "driver": resources.of_driver(catalogue, everything=False),
        "driver_full": resources.of_driver(catalogue, everything=True),
        "velmond": resources.of_velmond(catalogue),
        "tarnix": resources.of_tarnix(catalogue),
        "test": resources.of_test(catalogue),
        "device": resources.of_device(catalogue),
        "device_legacy": resources.of_legacy_device(catalogue),
    }
    for program, files in carried.items():
        write(output / "resources" / program / "names.txt", "\n".join(files))
        for name, content in files.items():
            write(output / "resources" / program / name, content)
    for path, content in model.installed_files(catalogue).items():
        write(Path(sys.argv[2]) / path, content)


if __name__ == "__main__":
    main()
