"""docs/settings.md: the settings of the shipped driver, for the authors of applications."""

HEAD = """# Settings

Every setting that the driver knows, by the `id` that `get`, `set` and `reset` take; [applications.md](applications.md) tells how.
A scanner has only some of them, and often fewer values: `get` tells what holds for yours.

- **Level** `scanner`: once. `image`: once for each side's bitonal and colour image, chosen with `windowtag`. `window`: the same, and also for each further window of an image.
- Lengths are in 1/1200 inch. The value in bold is the one to start with, unless the scanner or a profile has another.
- `bw` can't be chosen as `imageformat`. Black and white is another image: `windowenabled` switches it on for the `windowtag` `frontbitonal_00`.
- `devicetype` chooses whose log, meters, calibration and firmware the services of a scanner are about. With a flatbed accessory it starts as `flatbed`, whatever `papersource` says.

This file is made from `db/data` by `tools/gen_modeldata.py --docs`; the build fails when it is out of date.

| id | kind | level | values | |
| --- | --- | --- | --- | --- |
"""
KINDS = {"enumeration": "choice", "range": "number", "string": "text"}
SHOWN = {"DB_ID_ECDO_ENUM_NONE": "(none)"}  # where the driver has another name for a value than the catalogue
LEVELS = {"machine": "scanner", "camera": "image", "window": "window"}


def values_of(capability, bins):
    first = bins[0]
    if capability.kind == "range":
        limits = first.limits
        step = "" if limits["step"] == "1" else f" in steps of {limits['step']}"
        return f"{limits['min']} to {limits['max']}{step}: **{first.default}**"
    if capability.kind == "string":
        return ""
    offered = {number for one in bins for number in one.values}
    defaults = {one.default for one in bins}
    named = ((value.number, SHOWN.get(value.symbol, value.keyword)) for value in capability.values)
    return ", ".join(f"**`{name}`**" if defaults == {str(number)} else f"`{name}`" for number, name in named if number in offered)


def settings(catalogue):
    rows = []
    for symbol, (_, bins) in catalogue.records(everything=False).items():
        capability = catalogue.by_symbol[symbol]
        if capability.driver:
            rows.append(f"| `{capability.driver}` | {KINDS[capability.kind]} | {LEVELS[capability.level]} "
                        f"| {values_of(capability, bins)} | {capability.guide} |\n")
    return HEAD + "".join(sorted(rows))
