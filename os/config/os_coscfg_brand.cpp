// BrandGet does the central work once: it reads the brand document from the resource or the
// built-in default, puts in a company name chosen by environment variable, adds a prefix and
// splits the result into entries. It keeps both document and entries, and the lookups answer from
// that store. COsCfgImpl::GetBrand copies the values into the configuration, while
// BuildDrvletIdentity embeds the document in an identity that it encodes as a command line
// argument. UseUsersFolderForModeldir takes the short company name from the store to look for an
// installed model.
#define OS_UNIT "os_coscfg"
// The company whose name the installation carries: a small document in each deliverable, and what depends on it.

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <string>
#include <string_view>

#include "os/built/os_brand.h"
#include "os/config/os_coscfg.h"
#include "os/config/os_coscfg_text.h"
#include "os/config/os_coscfgimpl.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_coslocale.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/xml/os_cosresource.h"
#include "os/xml/os_cosxml.h"

namespace {

constexpr char kBrandProductFamily[] = "Document Scanners";
constexpr char kBrandOwn[] = "pilvo";

// Two of these are set aside for the folder names, so at most 30 come from the document.
constexpr size_t kBrandEntries = 32;
constexpr size_t kBrandDocumentSize = 8192;

// The document and its elements, with the two folder names behind them. Ends with an entry without a key.
struct BrandStore {
    char document[kBrandDocumentSize];
    OsCfgBrandEntry entries[kBrandEntries];
};
OsCfgOnce<BrandStore> s_oscfgbrand;
OsCfgOnceText<64> s_szCompanyNameShort;

// The span of an element's text, without a CDATA wrapper; npos when there is none.
struct BrandSpan {
    size_t begin;
    size_t length;
};
// Takes the first element of that name and needs a start tag without attributes; a missing end tag
// counts as not found. The result is offsets, so callers can replace the text in place.
BrandSpan BrandFind(const std::string& document, const std::string& key)
{
    constexpr std::string_view kOpen = "<![CDATA[";
    constexpr std::string_view kClose = "]]>";
    const std::string start = "<" + key + ">";
    size_t begin = document.find(start);
    if (begin == std::string::npos)
        return {std::string::npos, 0};
    begin += start.size();
    size_t end = document.find("</" + key + ">", begin);
    if (end == std::string::npos)
        return {std::string::npos, 0};
    const std::string_view text = std::string_view(document).substr(begin, end - begin);
    // For an element named a with x in CDATA the text starts at 3 and the end tag at 16; skipping
    // 9 characters in front and 3 behind leaves begin 12 and length 1. The size check keeps the
    // length from underflowing.
    if (text.starts_with(kOpen) && text.size() >= kOpen.size() + kClose.size()) {
        begin += kOpen.size();
        end -= kClose.size();
    }
    return {begin, end - begin};
}

std::string BrandText(const std::string& document, const std::string& key)
{
    const BrandSpan span = BrandFind(document, key);
    return span.begin == std::string::npos ? std::string() : document.substr(span.begin, span.length);
}

std::string BrandReadDocument()
{
    COsResource resource;
    if (resource.Open(OS_RESOURCE_LOCAL, "BRAND") != OS_STS_SUCCESS || !resource.GetPointer() || !resource.GetSize())
        return kOsBrandDefault;
    // The length is given because the resource need not end in a NUL; the cap leaves room for one
    // in BrandStore. The copy is made before resource goes out of scope.
    return {static_cast<const char*>(resource.GetPointer()), std::min(resource.GetSize(), kBrandDocumentSize - 1)};
}

void BrandAddPrefix(std::string& document)
{
    const size_t end = document.find("</brand>");
    if (document.find("<companyprefix>") != std::string::npos || end == std::string::npos)
        return;
    // A companyname of "Ab Cd, Ef." gives the prefix abcdef. A document that brings its own prefix
    // has already returned above.
    std::string prefix = OsCfgLower(BrandText(document, "companyname"));
    std::erase_if(prefix, [](char c) { return c == ' ' || c == ',' || c == '.'; });
    document.insert(end, "\t<companyprefix>" + prefix + "</companyprefix>\r\n");
}

const BrandStore& BrandGet()
{
    if (const BrandStore* const kept = s_oscfgbrand.Get())
        return *kept;

    std::string document = BrandReadDocument();
    char chosen[64] = "";
    COsCfg::GetEnv("ZOR_COMPANYNAMESHORT", nullptr, sizeof chosen, chosen);
    // Both names are replaced before BrandAddPrefix runs, so a derived prefix follows the chosen
    // name. An element that is absent is not added.
    if (*chosen)
        for (const char* const key : {"companyname", "companynameshort"})
            if (const BrandSpan span = BrandFind(document, key); span.begin != std::string::npos)
                document.replace(span.begin, span.length, chosen);
    BrandAddPrefix(document);

    // Zeroed, so the entries that stay unused have an empty key.
    BrandStore store{};
    store.document[document.copy(store.document, sizeof store.document - 1)] = 0;
    OsCfgBrandEntry* entry = store.entries;
    const auto add = [&entry](const std::string& key, const std::string& value) {
        entry->szKey[key.copy(entry->szKey, sizeof entry->szKey - 1)] = 0;
        entry->szValue[value.copy(entry->szValue, sizeof entry->szValue - 1)] = 0;
        ++entry;
    };
    constexpr size_t kFolderNames = 2;
    // Going by end tags enters an element when it closes, so inner ones come before outer ones;
    // the enclosing brand element is skipped.
    size_t at = document.find("</");
    while (at != std::string::npos && entry < store.entries + kBrandEntries - kFolderNames) {
        const size_t close = document.find('>', at);
        if (close == std::string::npos)
            break;
        if (const std::string key = document.substr(at + 2, close - at - 2); key != "brand")
            add(key, BrandText(document, key));
        at = document.find("</", close);
    }
    const std::string folder = OsCfgLower(*chosen ? chosen : BrandText(document, "companynameshort"));
    add("readablefoldername", folder);
    add("writeablefoldername", folder);
    return *s_oscfgbrand.Keep(store);
}

// The company's own name is always written in one way within paths.
std::string BrandForPath(const char* name)
{
    return strcasecmp(name, kBrandOwn) == 0 ? kBrandOwn : name;
}

std::string BrandWithoutTabs()
{
    std::string document = BrandGet().document;
    std::erase(document, '\t');
    return document;
}

// One element of an identity document: replaced where it stands, else inserted at the given place.
enum class BrandPlace { kFront, kEnd };
void BrandSetElement(std::string& document, const char* key, std::string_view value, BrandPlace place)
{
    if (const BrandSpan span = BrandFind(document, key); span.begin != std::string::npos) {
        document.replace(span.begin, span.length, value);
        return;
    }
    constexpr std::string_view kStart = "<identity>";
    // Both tags must be there, so BrandWrapIdentity has to run before. Elements put in at the
    // front one after another end up in reverse order.
    const size_t at = place == BrandPlace::kFront ? document.find(kStart) + kStart.size() : document.rfind("</identity>");
    document.insert(at, std::string("<") + key + ">" + std::string(value) + "</" + key + ">");
}

std::string BrandWrapIdentity(std::string_view text)
{
    constexpr std::string_view kStart = "<identity>";
    constexpr std::string_view kEnd = "</identity>";
    std::string document(text);
    // Text before the first tag stays outside: abc followed by an element x gets the start tag
    // between them. An empty text becomes an empty identity element, as min turns the failed
    // search into 0.
    if (!text.starts_with(kStart))
        document.insert(std::min(document.find('<'), document.size()), kStart);
    if (const size_t end = document.find(kEnd); end != std::string::npos)
        document.resize(end + kEnd.size());
    else
        document += kEnd;
    return document;
}

bool BrandHas(const char* text)
{
    return text && *text;
}

}  // namespace

const OsCfgBrandEntry* OsCfgGetBrandEntries()
{
    return BrandGet().entries;
}

// Keys match without regard to case. A missing or unknown key gives an empty string, not null, so
// callers can use the result at once.
const char* COsCfg::GetBrandValue(const char* key)
{
    if (!BrandHas(key))
        return "";
    const BrandStore& store = BrandGet();
    if (strcasecmp(key, "brandxml") == 0)
        return store.document;
    for (const OsCfgBrandEntry& entry : store.entries)
        if (*entry.szKey && strcasecmp(entry.szKey, key) == 0)
            return entry.szValue;
    return "";
}

// A tag is an index into kKeys, so the keys must stand in the order of EOSCFGBRANDTAG, and a new
// tag needs its key at the same place. Tags of 0 or beyond the table give an empty string.
const char* COsCfg::GetBrandValue(EOSCFGBRANDTAG tag)
{
    // clang-format off
    constexpr const char* kKeys[] = {
        "",           "brandxml",        "master",        "companyname",     "companynameshort",
        "companyprefix", "productname",  "urlcompany",    "urlsupport",      "urlsupportmodel",
        "macmfgidentity", "defaultlanguage", "supportedlanguages", "copyright", "qrxtitle",
        "compname",   "cdtchk",          "slg",           "readablefoldername", "writeablefoldername",
    };
    // clang-format on
    return tag > 0 && static_cast<size_t>(tag) < std::size(kKeys) ? GetBrandValue(kKeys[tag]) : "";
}

const char* COsCfg::GetBrandCompanyNameShortForPath()
{
    if (const char* const kept = s_szCompanyNameShort.Get())
        return kept;
    return s_szCompanyNameShort.Keep(BrandForPath(GetBrandValue(OS_CFGBRANDTAG_COMPANYNAMESHORT)).c_str());
}

bool COsCfg::BrandGetCopyright(char* text, size_t size)
{
    if (!text || !size)
        return false;
    memset(text, 0, size);
    const char* const copyright = GetBrandValue(OS_CFGBRANDTAG_COPYRIGHT);
    if (!*copyright)
        return false;
    COsString::SStrCpy(text, size, copyright);
    return true;
}

// Copies stand in a buffer of the calling thread until its next call.
const char* COsCfg::GetBrandXml(uint32_t width, bool report)
{
    if (!m_poscfgimpl)
        return "";
    constexpr uint32_t kNoTabs = 0xFFFFFFFF;
    std::string text;
    // Only this case hands out the kept document itself; the others build a text and copy it to
    // the thread's buffer.
    if (width == 0 && !report)
        return BrandGet().document;
    if (width == kNoTabs) {
        text = BrandWithoutTabs();
    } else if (width == 0) {
        text = BrandGet().document;
    } else {
        // A width of 2 gives two tabs, a width of 6 two spaces and then four tabs.
        constexpr uint32_t kTabs = 4;
        const std::string indentation =
            std::string(width > kTabs ? width - kTabs : 0, ' ') + std::string(std::min(width, kTabs), '\t');
        const std::string_view document = BrandGet().document;
        // Runs of line ends are skipped, so blank lines vanish and each line that is left ends in
        // a single newline.
        for (size_t at = document.find_first_not_of("\r\n"); at != std::string_view::npos;
             at = document.find_first_not_of("\r\n", at)) {
            const std::string_view line = document.substr(at, document.find_first_of("\r\n", at) - at);
            text.append(indentation).append(line).append("\n");
            at += line.size();
        }
    }
    // Turns brand into reportbrand in the first start tag and the first end tag, by inserting in
    // front of the word.
    if (report)
        for (const std::string_view tag : {"<brand>", "</brand>"})
            if (const size_t at = text.find(tag); at != std::string::npos)
                text.insert(text.find("brand", at), "report");

    thread_local char s_szBrand[kBrandDocumentSize];
    s_szBrand[0] = 0;
    COsString::SStrCpy(s_szBrand, sizeof s_szBrand, text.c_str());
    return s_szBrand;
}

// Works on the given identity, else on that of this process, else on a new one. The result is a
// string from OsAlloc that the caller owns, or null when memory runs out.
char* COsCfg::BuildDrvletIdentity(const char* identity, const char* modeldirectory, const char* configkey,
                                  const char* simmodel, int64_t pidapp, int64_t piddriverext, const char* addr,
                                  const char* port, const char* portread, const char* portwrite, bool appsave, bool devsave)
{
    std::string_view known = OsCfgTrim(identity ? identity : "");
    if (known.empty())
        known = OsCfgTrim(GetDrvletIdentity());
    const bool isnew = known.empty();
    std::string document = BrandWrapIdentity(known);

    const char* const language = g_poslocale ? g_poslocale->GetLanguageLexicon(0) : nullptr;
    const std::string debug = std::to_string(g_poslog ? g_poslog->GetDebugLevel() : 0);
    const auto text = [](const char* value) { return value ? value : ""; };
    const auto flag = [](bool value) { return value ? "true" : "false"; };
    // Instead of one port there may be one to write and one to read.
    const bool pair = BrandHas(portwrite) && (!isnew || (BrandHas(portread) && !BrandHas(port)));
    // A new document has the elements in this order; a given one gets what is missing at its front or end.
    const struct {
        const char* key;
        std::string value;
        // A new document gets the elements even when they are empty, apart from the address and
        // ports. A known one changes only where an argument has text, but the language, debug
        // level, save flags and process ids are written each time.
        bool wanted;
        BrandPlace place;
    } kElements[] = {
        {"modeldir", text(modeldirectory), isnew || BrandHas(modeldirectory), BrandPlace::kFront},
        {"langid", text(language), true, BrandPlace::kFront},
        {"configkey", text(configkey), isnew || BrandHas(configkey), BrandPlace::kFront},
        {"simmodel", text(simmodel), isnew || BrandHas(simmodel), BrandPlace::kFront},
        {"debug", debug, true, BrandPlace::kFront},
        {"appsave", flag(appsave), true, BrandPlace::kFront},
        {"devsave", flag(devsave), true, BrandPlace::kFront},
        {"pidapp", std::to_string(pidapp), true, BrandPlace::kEnd},
        {"piddriverext", std::to_string(piddriverext), true, BrandPlace::kEnd},
        {"addr", text(addr), isnew ? BrandHas(port) || pair : BrandHas(addr), BrandPlace::kEnd},
        {"port", text(port), BrandHas(port), BrandPlace::kEnd},
        {"portwrite", text(portwrite), pair, BrandPlace::kEnd},
        {"portread", text(portread), pair, BrandPlace::kEnd},
    };
    // With modeldir and langid both missing from a known document, langid ends up first, as each
    // goes directly behind the start tag.
    for (const auto& element : kElements)
        if (element.wanted)
            BrandSetElement(document, element.key, element.value, isnew ? BrandPlace::kEnd : element.place);
    if (document.find("<brand>") == std::string::npos)
        document.insert(document.rfind("</identity>"), BrandWithoutTabs());

    constexpr std::string_view kArgument = "--identityb64=";
    // Every 3 bytes begun take 4 characters: a document of 100 bytes needs 136, and with the 14 of
    // the option name and the NUL 151.
    const size_t size = kArgument.size() + (document.size() + 2) / 3 * 4 + 1;
    char* const argument = static_cast<char*>(OsAlloc(size));
    if (!argument) {
        OsLogError("OsMemAlloc failed...");
        return nullptr;
    }
    strcpy(argument, kArgument.data());
    int length = 0;
    COsMem::ConvertToBase64(argument + kArgument.size(), static_cast<int>(size - kArgument.size()), &length,
                            document.c_str(), static_cast<int>(document.size()), false);
    return argument;
}

// False only for a model whose driver.so is installed without deviceevent.so; no folder, no model
// name or no driver gives true.
bool COsCfg::UseUsersFolderForModeldir(const char* modeldirectory)
{
    struct Answer {
        char name[512];
        bool use;
    };
    // Remembered under the full argument, not the model name, so a different path to the same
    // model is worked out anew.
    static OsCfgOnce<Answer> s_answer;

    if (!BrandHas(modeldirectory))
        return true;
    if (const Answer* const kept = s_answer.Get(); kept && strcasecmp(kept->name, modeldirectory) == 0)
        return kept->use;

    const std::string brand = BrandForPath(GetBrandValue(OS_CFGBRANDTAG_COMPANYNAMESHORT));
    std::string model;
    char drvlet[2048] = "";
    GetEnv("ZOR_DRVLETINFOB64", nullptr, sizeof drvlet, drvlet);
    // The model named in this variable outranks the one that the argument would give.
    if (*drvlet) {
        char document[1024] = "";
        char name[512] = "";
        int length = 0;
        // One byte less than the buffer is offered, so the zero from the initialisation ends the
        // text.
        COsMem::ConvertFromBase64(document, sizeof document - 1, &length, drvlet, static_cast<int>(strlen(drvlet)));
        COsXml::GetContent(document, "<modeldir>", "</modeldir>", name, sizeof name, true);
        model = name;
    } else if (std::string path = modeldirectory; path.find_first_of("/\\") == std::string::npos) {
        model = path;
    } else {
        // The folder below that of the brand.
        bool found = false;
        std::replace(path.begin(), path.end(), '\\', '/');
        for (size_t at = path.find_first_not_of('/'); at != std::string::npos; at = path.find_first_not_of('/', at)) {
            const std::string component = path.substr(at, path.find('/', at) - at);
            if (found) {
                model = component;
                break;
            }
            // Tested after found is used, so a match applies to the next component: with abc as
            // the short name, /opt/abc/m1/lib gives the model m1. A path that ends at the brand
            // leaves the model empty.
            found = strcasecmp(component.c_str(), brand.c_str()) == 0 || strcasecmp(component.c_str(), "zor_pilvo") == 0;
            at += component.size();
        }
    }
    if (model.empty())
        return true;

    const std::string libraries = "/opt/" + brand + "/" + model + "/lib/";
    const bool installed = COsFile::Exists((libraries + "driver.so").c_str());
    const bool use = !installed || COsFile::Exists((libraries + "deviceevent.so").c_str());
    // Only an installed model's answer is sure to last.
    if (Answer answer{"", use}; installed && strlen(modeldirectory) < sizeof answer.name) {
        strcpy(answer.name, modeldirectory);
        s_answer.Keep(answer);
    }
    return use;
}

void COsCfgImpl::GetBrand()
{
    OsCfgValues& values = *m_pvalues;
    // The text is copied into values first and Set is then given that buffer, not the passed
    // value, which may be a temporary.
    const auto set = [this](EOSCFGTAG tag, char* text, size_t size, const char* value) {
        text[0] = 0;
        COsString::SStrCpy(text, size, value);
        Set(OS_CFGSECTION_BRAND, tag, text, false);
    };
// A macro, because sizeof needs the member array itself; passed to a function it would be the size
// of a pointer.
#define BRAND_SET(tag, member, value) set(OS_CFGTAG_##tag, values.member, sizeof values.member, value)
#define BRAND_VALUE(tag) COsCfg::GetBrandValue(OS_CFGBRANDTAG_##tag)

    // The root directory serves as the buffer for the chosen name and keeps it. With such a name
    // only the two company names are set, and the method ends.
    COsCfg::GetEnv("ZOR_COMPANYNAMESHORT", nullptr, sizeof values.m_szRootDirectory, values.m_szRootDirectory);
    if (*values.m_szRootDirectory) {
        BRAND_SET(COMPANYNAME, m_szCompanyName, values.m_szRootDirectory);
        BRAND_SET(COMPANYNAMESHORT, m_szCompanyNameShort, values.m_szRootDirectory);
        return;
    }
    BRAND_SET(COMPANYNAME, m_szCompanyName, BRAND_VALUE(COMPANYNAME));
    BRAND_SET(PRODUCTFAMILY, m_szProductFamily, kBrandProductFamily);
    BRAND_SET(COMPANYNAMESHORT, m_szCompanyNameShort, BRAND_VALUE(COMPANYNAMESHORT));
    COsString::SStrCpy(values.m_szRootDirectory, sizeof values.m_szRootDirectory, BRAND_VALUE(WRITEABLEFOLDERNAME));
    // A prefix of abcdef gives abcdefscanner. The temporary string lives until set has copied it.
    BRAND_SET(SERVICENAME, m_szServiceName, (BRAND_VALUE(COMPANYPREFIX) + std::string("scanner")).c_str());
    BRAND_SET(COPYRIGHT, m_szCopyright, BRAND_VALUE(COPYRIGHT));
    BRAND_SET(PRODUCTNAME, m_szProductName, BRAND_VALUE(PRODUCTNAME));
    BRAND_SET(URLCOMPANY, m_szUrlCompany, BRAND_VALUE(URLCOMPANY));
    BRAND_SET(URLSUPPORT, m_szUrlSupport, BRAND_VALUE(URLSUPPORT));
    BRAND_SET(URLSUPPORTMODEL, m_szUrlSupportModel, BRAND_VALUE(URLSUPPORTMODEL));
    BRAND_SET(MACMFGIDENTITY, m_szMacMfgIdentity, BRAND_VALUE(MACMFGIDENTITY));
    BRAND_SET(DEFAULTLANGUAGEONNOMATCH, m_szDefaultLanguageOnNoMatch, BRAND_VALUE(DEFAULTLANGUAGE));
    BRAND_SET(SUPPORTEDLANGUAGES, m_szSupportedLanguages, BRAND_VALUE(SUPPORTEDLANGUAGES));
    BRAND_SET(QRXTITLE, m_szQrxTitle, BRAND_VALUE(QRXTITLE));
#undef BRAND_SET
#undef BRAND_VALUE
}
