"""The three sources of the capability database (.dez) and the compact forms that the driver reads (.brant).

The driver's own compiler (DezEntry) makes the same forms from the sources; the build compares the two byte by byte."""
from .catalogue import ACCESS, BIN_SYMBOLS, BINS, DEVICEDATA, GROUPS, LABEL_LANGUAGES

DATATYPES = {"enumeration": 1, "range": 1, "string": 2}
ELEMENTS = {"enumeration": ("enum", "E"), "range": ("range", "R"), "string": ("string", "S")}

# Languages of a profile's display names, and the label language that each takes its text from.
PROFILE_LANGUAGES = {language: language for language in (
    "en_usa ar_arb ch_chn ch_twn cs_cze de_deu el_grc en_gbr es_esp fr_fra hu_hun it_ita jp_jpn ko_kor nl_nld pl_pol "
    "pt_bra pt_prt ro_rom ru_rus tr_tur").split()} | {"en_gbr": "en_usa", "pt_prt": "pt_bra"}


def hexadecimal(number):
    return f"{int(number) & 0xffffffff:x}"


def with_sizes(form, *counts):
    """The root tags state the form's own length, and each count less one. The length's own digits are always six."""
    return form.format(f"{len(form.format('######', *counts).encode()):06x}", *counts)


# --- lookup: the names of the capabilities and their values ----------------------------------------------------------

def lookup_source(catalogue):
    lines = ["<lookup_dez>"]
    for c in catalogue.capabilities:
        values = "".join(f"<db>{v.symbol}</db><lx>{v.keyword}</lx>" for v in c.values)
        lines.append(f"<item><db><id>{c.symbol}</id></db><lx><id>{c.keyword}</id></lx>"
                     f"<tw><grp>DB_GROUP_{c.group}</grp><lx>{c.driver}</lx></tw>"
                     + (f"<en>{values}</en>" if values else "") + "</item>")
    return "\n".join(lines + ["</lookup_dez>", ""])


def lookup_form(catalogue):
    records = []
    for c in catalogue.capabilities:
        values = "".join(f"<l>{v.symbol}</l><m>{v.number:x}</m><n>{v.keyword}</n>" for v in c.values)
        records.append(f"<a>{c.symbol}</a><b>{c.id:x}</b><c>{c.keyword}</c><k>{GROUPS[c.group]:x}</k><l>{c.driver}</l>"
                       + (f"<Z>{values}</Z>" if values else ""))
    return with_sizes("<lookup bytes='{}' records='{}' enums='{}'>" + "".join(records) + "</lookup>",
                      f"{len(records) - 1:06x}", f"{sum(len(c.values) for c in catalogue.capabilities) - 1:06x}")


# --- database: access, defaults and limits of the built-in default profile -------------------------------------------

def profile_header(catalogue, name, driver_version, group, profile_id, graphic, indent="\t"):
    """The elements that every profile begins with; `name` is a text of the catalogue."""
    elements = [
        ("id", f"<![CDATA[{name}]]>"), ("driverversion", driver_version), ("family", "zor_pilvo"), ("group", group),
        ("readonly", "false"), ("hidden", "false"), ("profileid", profile_id),
        ("graphicfilename", f"<![CDATA[{graphic}]]>"),
    ]
    translated = catalogue.translate(name)
    elements += [(f"l_{language}", f"<![CDATA[{translated[source]}]]>") for language, source in PROFILE_LANGUAGES.items()]
    return "".join(f"{indent}<{tag}>{text}</{tag}>\n" for tag, text in elements)


def default_header(catalogue):
    return "\n" + profile_header(catalogue, "Default", "01000000", "profileall", "20060526175022900", "default.png")


def database_source(catalogue, everything):
    lines = ["<db>", f"<header>{default_header(catalogue)}</header>"]
    for symbol, (device, bins) in catalogue.records(everything).items():
        c = catalogue.by_symbol[symbol]
        element = ELEMENTS[c.kind][0]
        datatype = "STRING" if c.kind == "string" else "LONG"
        lines.append(f"<{element} id='{symbol}' type='DB_DATATYPE_{datatype}' device='DB_DEVICEDATA_{device}'>")
        symbols = {v.number: v.symbol for v in c.values}
        for b in bins:
            if c.kind == "enumeration":
                content = f"<default>{symbols[int(b.default)]}</default>"
                content += "".join(f"<defaultenum>{symbols[value]}</defaultenum>" for value in b.values)
            elif c.kind == "range":
                content = f"<default>{b.default}</default>"
                content += "".join(f"<{limit}>{b.limits[limit]}</{limit}>" for limit in ("min", "max", "step"))
            else:
                content = f"<maxstringsize>{b.limits['maxstringsize']}</maxstringsize><default>{b.default}</default>"
            lines.append(f"\t<bin id='DB_BIN_{BIN_SYMBOLS[b.name]}'><access>DB_ACCESS_{b.access}</access>{content}</bin>")
        lines.append(f"</{element}>")
    return "\n".join(lines + ["</db>", ""])


def database_form(catalogue, everything):
    records, listed = [], 0
    for symbol, (device, bins) in catalogue.records(everything).items():
        c = catalogue.by_symbol[symbol]
        tag = ELEMENTS[c.kind][1]
        record = f"<{tag}><a>{c.id:x}</a><b>{DATATYPES[c.kind]}</b><c>{DEVICEDATA[device]:x}</c>"
        for b in sorted(bins, key=lambda b: BINS.index(BIN_SYMBOLS[b.name])):
            record += f"<{b.name}><d>{ACCESS.index(b.access):x}</d>"
            if c.kind == "enumeration":
                record += f"<e>{hexadecimal(b.default)}</e>" + "".join(f"<f>{value:x}</f>" for value in b.values)
                listed += len(b.values)
            elif c.kind == "range":
                numbers = [b.default] + [b.limits[limit] for limit in ("min", "max", "step")]
                record += "".join(f"<{t}>{hexadecimal(number)}</{t}>" for t, number in zip("efgh", numbers))
            else:
                record += f"<e>{hexadecimal(b.limits['maxstringsize'])}</e><f><![CDATA[{b.default}]]></f>"
            record += f"</{b.name}>"
        records.append(record + f"</{tag}>")
    return with_sizes("<db bytes='{}' records='{}' enums='{}'>" + f"<H>{default_header(catalogue)}</H>" + "".join(records)
                      + "</db>", f"{len(records) - 1:06x}", f"{listed - 1:06x}")


# --- labels: every text that the driver shows, in every language -----------------------------------------------------

def labels_source(catalogue):
    lines = ["<labels>"]
    for key, comment, texts in catalogue.labels:
        translated = "".join(f"<{language}>{text}</{language}>" for language, text in zip(LABEL_LANGUAGES, texts))
        lines.append(f"<item><label>{key}</label><comment>{comment}</comment>{translated}</item>")
    return "\n".join(lines + ["</labels>", ""])


def labels_form(catalogue):
    body, key_bytes, text_bytes = "", 0, [0] * len(LABEL_LANGUAGES)
    for key, _, texts in catalogue.labels:
        body += f"<a>{key}</a>"
        key_bytes += len(key.encode()) + 1
        for column, text in enumerate(texts):
            letter = chr(ord("c") + column)
            body += f"<{letter}>{text}</{letter}>"
            text_bytes[column] += len(text.encode()) + 1
    body += "</labels>"
    index = f"<a>bytes={key_bytes:06x},0</a>"
    for column, language in enumerate(LABEL_LANGUAGES):
        index += f"<{language}>bytes={text_bytes[column]:06x},{column + 1:x}</{language}>"
    return (f"<labels bytes='{len(body.encode()):06x}' records='{len(catalogue.labels) + 1:06x}'>{index}"
            f"<endlangs></endlangs>{body}")
