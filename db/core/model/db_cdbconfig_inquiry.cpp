#define OS_UNIT "db_cdbconfig"
// Fills the model configuration: from the driver's DBCONFIG resource, which names the supported models, and from what the
// modules report of the connected scanner.

#include <strings.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_cfg.h"
#include "db/core/model/db_cdbconfigimpl.h"
#include "db/core/settings/db_cdbdatum.h"
#include "db/sorting/db_cdbsorter.h"
#include "dev/dev_cdev.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_coslocale.h"
#include "os/files/os_cosfile.h"
#include "os/xml/os_cosresource.h"

namespace {

// What a scanner tells of its feeder and of its flatbed apart; everything else holds for the model.
constexpr const char* kFirmwareRanges[] = {"sheetheight", "sheetwidth", "barcodecount"};
constexpr const char* kFirmwareEnums[] = {"illumination",      "language",
                                          "background",        "backgroundrear",
                                          "diagnostictype",    "calibrationtype",
                                          "metertype",         "usenotificationonly",
                                          "sheetalignment",    "frontside",
                                          "barcodesearchmode", "barcodesearcharea",
                                          "barcodetype",       "imagerotateorthogonalcharset"};
constexpr const char* kFirmwareSupported[] = {"metertypeenabled", "calibrationtypeenabled", "ecdo", "ecdoincludenondropped"};

#define INQUIRY_RANGE                                          \
    "<range enter='this.EnterReportinquiryRange'>"             \
    "<id enter='this.EnterReportinquiryRangeId'/>"             \
    "<rangemin enter='this.EnterReportinquiryRangeRangemin'/>" \
    "<rangemax enter='this.EnterReportinquiryRangeRangemax'/>" \
    "</range>"
#define INQUIRY_ENUM                                    \
    "<enum enter='this.EnterReportinquiryEnum'>"        \
    "<id enter='this.EnterReportinquiryEnumId'/>"       \
    "<value enter='this.EnterReportinquiryEnumValue'/>" \
    "</enum>"
#define INQUIRY_STRING                                    \
    "<string enter='this.EnterReportinquiryString'>"      \
    "<id enter='this.EnterReportinquiryStringId'/>"       \
    "<value enter='this.EnterReportinquiryStringValue'/>" \
    "</string>"
#define INQUIRY_SUPPORTED "<supported><id enter='this.EnterReportinquirySupportedId'/></supported>"
#define INQUIRY_ITEMS INQUIRY_RANGE INQUIRY_ENUM INQUIRY_STRING INQUIRY_SUPPORTED

constexpr char kInquiryTemplate[] =
    "<reportinquiry>" INQUIRY_ITEMS
    "<sortbarcode enter='this.EnterReportinquirySortbarcode'/>"
    "<sortmultifeed enter='this.EnterReportinquirySortmultifeed'/>"
    "<sortpatch enter='this.EnterReportinquirySortpatch'/>"
    "<sortsize enter='this.EnterReportinquirySortsize'/>"
    "<sortapp enter='this.EnterReportinquirySortapp'/>"
    "<inquiryflatbed enter='this.EnterReportinquiryInquiryflatbed' exit='this.ExitReportinquiryInquiryflatbed'>" INQUIRY_ITEMS
    "</inquiryflatbed>"
    "<inquiryflatbedaccessory enter='this.EnterReportinquiryInquiryflatbedaccessory'>" INQUIRY_ENUM
    "</inquiryflatbedaccessory>"
    "<stamp enter='this.EnterReportinquiryStamp'>" INQUIRY_ITEMS
    "</stamp>"
    "<devdevicelist enter='this.EnterReportinquiryDevdevicelist'><flatbedviaadf><device>"
    "<devicefriendlyname enter='this.EnterReportinquiryFlatbedDevicefriendlyname'/>"
    "</device></flatbedviaadf></devdevicelist>"
    "</reportinquiry>";

#undef INQUIRY_RANGE
#undef INQUIRY_ENUM
#undef INQUIRY_STRING
#undef INQUIRY_SUPPORTED
#undef INQUIRY_ITEMS

bool IsOneOf(const char* id, const char* const* ids, size_t count)
{
    return std::any_of(ids, ids + count, [=](const char* one) { return strcmp(one, id) == 0; });
}

// The text between two tags, or with them; empty when there is none.
std::string Cut(const std::string& xml, const std::string& element, bool withtags)
{
    const std::string start = "<" + element + ">";
    const std::string end = "</" + element + ">";
    const size_t from = xml.find(start);
    const size_t to = from == std::string::npos ? from : xml.find(end, from);
    if (to == std::string::npos)
        return "";
    return withtags ? xml.substr(from, to + end.size() - from) : xml.substr(from + start.size(), to - from - start.size());
}

}  // namespace

CDbConfigImpl::CDbConfigImpl(CDatabase* database) : m_database(database)
{
    if (NewReader() && LoadDbConfig())
        DispatchDbConfig("common");
}

CDbConfigImpl::~CDbConfigImpl()
{
    OsDelete(m_reader);
}

bool CDbConfigImpl::NewReader()
{
    if (m_reader)
        return true;
    m_reader = OsNew<COsXml>();
    if (!m_reader) {
        OsLogError("OsMemNew failed...");
        return false;
    }
    if (m_reader->DispatchAddObject("this", "CDbConfigImpl", this) != OS_STS_SUCCESS) {
        OsLogSerious("cfg>>> DispatchAddObject failed...");
        return false;
    }
    if (m_reader->DispatchLoad(kInquiryTemplate) != OS_STS_SUCCESS) {
        OsLogSerious("cfg>>> DispatchLoad failed...<%s>", kInquiryTemplate);
        return false;
    }
    return true;
}

bool CDbConfigImpl::LoadDbConfig()
{
    COsResource resource;
    if (resource.Open(OS_RESOURCE_LOCAL, "DBCONFIG") != OS_STS_SUCCESS || !resource.GetPointer()) {
        OsLogSerious("cfg>>> DBCONFIG resource not found...");
        return false;
    }
    m_dbconfig.assign(static_cast<const char*>(resource.GetPointer()), resource.GetSize());
    m_dbconfig = m_dbconfig.c_str();  // up to a NUL
    m_hasdbconfig = true;
    resource.Close();
    OsLogDebug("cfg>>> DBCONFIG=%s", m_dbconfig.c_str());
    return true;
}

// Merges the element of one model, or what all have in common.
bool CDbConfigImpl::DispatchDbConfig(const char* name)
{
    std::string text = Cut(m_dbconfig, name, false);
    if (text.empty()) {
        OsLogError("cfg>>> Model is not supported...<%s> <%s>", name, m_dbconfig.c_str());
        return false;
    }
    if (strcasecmp(name, "common") != 0 && text.find("<db>") != std::string::npos) {
        m_modeldb = Cut(text, "db", true);
        m_hasmodeldb = true;
        text = Cut(text, "reportinquiry", true);
    }
    m_flatbed = false;
    if (m_reader->DocumentLoadAndDispatch(text.c_str(), nullptr) != OS_STS_SUCCESS) {
        OsLogSerious("cfg>>> DispatchLoadAndDispatch failed...");
        return false;
    }
    return true;
}

// Inquiries

bool CDbConfigImpl::LoadReportInquiry(const char* text, size_t length, bool interfaceopen, bool imageprocessing,
                                      EDBID_FIRMWARE firmware)
{
    const bool flatbed = firmware == DB_ID_FIRMWARE_ENUM_FLATBED;
    const int which = (flatbed ? Flatbed : Adf) + (interfaceopen ? 1 + imageprocessing : 0);
    std::string& inquiry = m_inquiries[which];
    if (!inquiry.empty()) {
        if (interfaceopen)
            OsLogSerious("cfg>>> %sinterfaceopen has already been loaded...%d %d", flatbed ? "flatbed" : "adf", 1,
                         imageprocessing);
        else
            OsLogSerious("cfg>>> %s has already been loaded...", flatbed ? "flatbed" : "adf");
        return false;
    }
    inquiry.assign(text, length ? strnlen(text, length) : strlen(text));
    constexpr size_t kNear = 32;
    if (std::string_view(inquiry).substr(0, kNear).find("<reportinquiry>") == std::string_view::npos)
        inquiry = "<reportinquiry>\n" + inquiry + "</reportinquiry>";
    return true;
}

bool CDbConfigImpl::Merge(Inquiry which, CDev* dev)
{
    std::string& inquiry = m_inquiries[which];
    if (inquiry.empty())
        return true;
    m_flatbed = which >= Flatbed;
    m_processing = which == AdfOpenProcessing || which == FlatbedOpenProcessing;

    if (m_flatbed && dev && dev->IsGone(DB_ID_FIRMWARE_ENUM_FLATBED)) {
        OsLogError("cfg>>> flatbed was removed during initialization...");
        m_flatbed = false;
        m_processing = false;
        inquiry.clear();
        return true;
    }
    if (m_reader->DocumentLoadAndDispatch(inquiry.c_str(), nullptr) != OS_STS_SUCCESS) {
        OsLogSerious("cfg>>> DispatchLoadAndDispatch failed...");
        return false;
    }
    return which != Adf || MergeSorter();
}

bool CDbConfigImpl::MergeSorter()
{
    CDbSorter* const sorter = m_database ? m_database->GetDbSorter() : nullptr;
    if (!sorter)
        return true;
    const EOSSTS status = sorter->Set(DB_SORTER_FEATURES_ALL, DB_SORTER_DATATYPE_INQUIRY, m_inquiries[Adf].c_str());
    if (status != OS_STS_SUCCESS && status != OS_STS_NODATA) {
        OsLogSerious("cfg>>> Sorter -> SetAll(Inquiry) failed...%d", status);
        return false;
    }
    if (sorter->LoadSorterDbConfig() != OS_STS_SUCCESS) {
        OsLogSerious("cfg>>> Sorter -> LoadSorterDbConfig: error updating Sorter's DbConfig database...");
        return false;
    }
    return true;
}

// The model's limit is the larger of its feeder's and its flatbed's.
bool CDbConfigImpl::SetSheetLimit(const char* id)
{
    const Entry* const adf = Find(std::string(id) + "_adf_rangemax");
    const Entry* const flatbed = Find(std::string(id) + "_flatbed_rangemax");
    if (!adf && !flatbed) {
        OsLogSerious("cfg>>> %s not found...", id);
        return false;
    }
    SetNumber(std::string(id) + "_rangemax", std::max(adf ? adf->number : INT64_MIN, flatbed ? flatbed->number : INT64_MIN));
    return true;
}

bool CDbConfigImpl::ProcessReportInquiry(const char* model, CDev* dev)
{
    OsLogDebug("cfg>>> process report inquiry begin");
    if (!m_reader) {
        OsLogSerious("cfg>>> ppod->m_posxmlReportinquiry is NULL ...");
        return false;
    }
    if (!m_hasdbconfig) {
        OsLogSerious("cfg>>> ppod->m_szDbConfig is NULL ...");
        return false;
    }
    if (m_inquiries[Adf].empty() && m_inquiries[Flatbed].empty()) {
        OsLogSerious("cfg>>> must call LoadReportInquiry first...");
        return false;
    }
    if (!model) {
        const Entry* const reported = Find(m_inquiries[Adf].empty() ? "model_flatbed" : "model_adf");
        model = reported && reported->hastext ? reported->text.c_str() : nullptr;
    }
    if (!model) {
        OsLogSerious("cfg>>> must specify a model name...");
        return false;
    }
    std::string name(strlen(model) + 10, '\0');
    COsFile::GetSafeFileName(name.data(), name.size(), model);
    if (!DispatchDbConfig(name.c_str())) {
        OsLogSerious("cfg>>> DispatchDbConfig failed...");
        return false;
    }

    for (const Inquiry which : {AdfOpenModule, AdfOpenProcessing, Adf, FlatbedOpenModule, FlatbedOpenProcessing, Flatbed})
        if (!Merge(which, dev))
            return false;
    m_processing = false;
    if (!SetSheetLimit("sheetheight") || !SetSheetLimit("sheetwidth"))
        return false;

    AddDerivedFacts();
    Add("processreportinquirydone");
    Dump();
    OsLogDebug("cfg>>> process report inquiry done");

    for (std::string& inquiry : m_inquiries)
        inquiry.clear();
    m_dbconfig.clear();
    m_hasdbconfig = false;
    OsDelete(m_reader);
    return true;
}

void CDbConfigImpl::AddDerivedFacts()
{
    for (const char* printer = ValueFrom("printer_enum_", false, "printer_enum_"); printer;
         printer = ValueFrom(std::string("printer_enum_") + printer, true, "printer_enum_")) {
        if (strcmp(printer, "none") != 0) {
            SetString("printer", printer);
            break;
        }
    }
    if (Find("cameratype_enum_front") && Find("cameratype_enum_rear"))
        Add("duplex");
    if (DbCfgNumber(DB_CFGTAG_FORCEREMOVEBW) != 0) {
        OsLogDebug("cfg>>> ForceRemoveBw is set");
        Delete("imageformat_enum_bw");
    }
    for (const char* counter :
         {"multifeedcount", "patchcountfront", "patchcountrear", "lampwarmuptime", "diagruntimeout", "diagendtime"})
        SetNumber(counter, 0);
}

bool CDbConfigImpl::ProcessReportInquiryXml(const char* prefix, const char* xml, EDBID_FIRMWARE firmware)
{
    if (!NewReader())
        return false;
    m_prefix = prefix ? prefix : "";
    m_flatbed = firmware == DB_ID_FIRMWARE_ENUM_FLATBED;
    const bool merged = m_reader->DocumentLoadAndDispatch(xml, nullptr) == OS_STS_SUCCESS;
    m_flatbed = false;
    m_prefix.clear();  // also after a failure: later queries speak of the model again
    if (!merged) {
        OsLogSerious("cfg>>> DispatchLoadAndDispatch failed...");
        return false;
    }
    Add("processreportinquirydone");
    Dump();
    OsDelete(m_reader);
    return true;
}

const char* CDbConfigImpl::UseLanguage(bool scannermodule, EDBID_FIRMWARE firmware)
{
    static constexpr char kDefault[] = "en_usa";
    constexpr char kBuiltIn[] =
        "en_usa ch_chn ch_twn cs_cze de_deu es_esp fr_fra it_ita jp_jpn ko_kor nl_nld pt_bra ru_rus tr_tur";
    const char* const wanted =
        g_poslocale
            ? g_poslocale->GetLanguageLexicon(static_cast<EOSLANGUAGE>(m_database->GetCurrentLongFromId(DB_ID_LANGUAGE)))
            : kDefault;
    Key list(scannermodule ? "language" : "zirivlanguage",
             firmware == DB_ID_FIRMWARE_ENUM_ADF ? DB_CONFIGTARGET_ADF : DB_CONFIGTARGET_FLATBED);
    list += "_enum_";
    const auto lists = [&](const char* language) {
        Key key = list;
        return Find(key += language) != nullptr;
    };
    if (lists(kDefault))
        return lists(wanted) ? wanted : kDefault;

    const char* known = kBuiltIn;
    if (scannermodule && (firmware == DB_ID_FIRMWARE_ENUM_ADF || firmware == DB_ID_FIRMWARE_ENUM_FLATBED)) {
        const std::string& inquiry = m_inquiries[firmware == DB_ID_FIRMWARE_ENUM_ADF ? AdfOpenModule : FlatbedOpenModule];
        if (!inquiry.empty())
            known = inquiry.c_str();
    }
    return strstr(known, wanted) ? wanted : kDefault;
}

// Handlers of the inquiry's elements

EDBCONFIGTARGET CDbConfigImpl::FirmwareTarget() const
{
    return m_flatbed ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF;
}

EDBCONFIGTARGET CDbConfigImpl::TargetOf(const char* const* ids, size_t count) const
{
    return IsOneOf(m_id.c_str(), ids, count) ? FirmwareTarget() : DB_CONFIGTARGET_MODEL;
}

EOSSTS CDbConfigImpl::SetId(const char* id)
{
    if (!m_id.empty()) {
        OsLogSerious("cfg>>> we already have an id...<%s> vs <%s>", m_id.c_str(), id);
        return OS_STS_FAIL;
    }
    constexpr size_t kMaxId = 63;
    m_id.assign(id, strnlen(id, kMaxId));
    return OS_STS_SUCCESS;
}

EOSSTS CDbConfigImpl::SetLimit(const char* content, bool max)
{
    if (m_id.empty()) {
        OsLogSerious(max ? "cfg>>> id not specified...<%s>" : "cfg>>> id had not been specified...<%s>", content);
        return OS_STS_FAIL;
    }
    SetNumber(RangeKey(m_id.c_str(), TargetOf(kFirmwareRanges, std::size(kFirmwareRanges)), max ? "_rangemax" : "_rangemin"),
              strtol(content, nullptr, 10));
    return OS_STS_SUCCESS;
}

EOSSTS CDbConfigImpl::EnterReportinquiryRange(OsXmlCallback*)
{
    m_id.clear();
    return OS_STS_SUCCESS;
}

EOSSTS CDbConfigImpl::EnterReportinquiryEnum(OsXmlCallback*)
{
    m_id.clear();
    return OS_STS_SUCCESS;
}

EOSSTS CDbConfigImpl::EnterReportinquiryString(OsXmlCallback*)
{
    m_id.clear();
    return OS_STS_SUCCESS;
}

// clang-format off
EOSSTS CDbConfigImpl::EnterReportinquiryRangeId(OsXmlCallback* element) { return SetId(element->szContent); }
EOSSTS CDbConfigImpl::EnterReportinquiryEnumId(OsXmlCallback* element) { return SetId(element->szContent); }
EOSSTS CDbConfigImpl::EnterReportinquiryStringId(OsXmlCallback* element) { return SetId(element->szContent); }
EOSSTS CDbConfigImpl::EnterReportinquiryRangeRangemin(OsXmlCallback* element) { return SetLimit(element->szContent, false); }
EOSSTS CDbConfigImpl::EnterReportinquiryRangeRangemax(OsXmlCallback* element) { return SetLimit(element->szContent, true); }
// clang-format on

EOSSTS CDbConfigImpl::EnterReportinquiryEnumValue(OsXmlCallback* element)
{
    if (m_id.empty()) {
        OsLogSerious("cfg>>> id not specified...<%s>", element->szContent);
        return OS_STS_FAIL;
    }
    if (!element->szContent[0])
        return OS_STS_SUCCESS;
    const std::string id = WithPrefix(((m_processing ? "ziriv" : "") + m_id).c_str());
    Key key(id, TargetOf(kFirmwareEnums, std::size(kFirmwareEnums)));
    key += "_enum_";
    Add(key += element->szContent);
    return OS_STS_SUCCESS;
}

EOSSTS CDbConfigImpl::EnterReportinquiryStringValue(OsXmlCallback* element)
{
    if (m_id.empty()) {
        OsLogSerious("cfg>>> id had not been specified...<%s>", element->szContent);
        return OS_STS_FAIL;
    }
    const std::string id = WithPrefix(m_id.c_str());
    if (m_id != "serialnumber") {
        SetString(Key(id, DB_CONFIGTARGET_MODEL), element->szContent);
        return OS_STS_SUCCESS;
    }
    // Every serial number stays listed, the feeder's and the flatbed's apart.
    Key key(id, FirmwareTarget());
    key += "_enum_";
    Add(key += element->szContent);
    return OS_STS_SUCCESS;
}

EOSSTS CDbConfigImpl::EnterReportinquirySupportedId(OsXmlCallback* element)
{
    const char* const id = element->szContent;
    if (!id[0])
        return OS_STS_SUCCESS;
    if (strcmp(id, "ia") == 0) {
        Add("indexingformat_enum_none");
        Add("indexingformat_enum_imageaddress");
        return OS_STS_SUCCESS;
    }
    EDBCONFIGTARGET target = DB_CONFIGTARGET_MODEL;
    if (IsOneOf(id, kFirmwareSupported, std::size(kFirmwareSupported)))
        target = FirmwareTarget();
    else if (strcmp(id, "paperdetectable") == 0 && m_flatbed && DbCfgNumber(OS_CFGTAG_APPLICATIONCORVEL) == 0)
        target = DB_CONFIGTARGET_FLATBED;
    Add(Key(id, target));
    return OS_STS_SUCCESS;
}

// The sorter reads these elements as they were reported.
EOSSTS CDbConfigImpl::SetSorting(const char* name, const char* content)
{
    const std::string element = name;
    SetString(WithPrefix(name), ("\t\t<" + element + ">" + content + "</" + element + ">\n").c_str());
    return OS_STS_SUCCESS;
}

// clang-format off
EOSSTS CDbConfigImpl::EnterReportinquirySortbarcode(OsXmlCallback* element) { return SetSorting("sortbarcode", element->szContent); }
EOSSTS CDbConfigImpl::EnterReportinquirySortmultifeed(OsXmlCallback* element) { return SetSorting("sortmultifeed", element->szContent); }
EOSSTS CDbConfigImpl::EnterReportinquirySortpatch(OsXmlCallback* element) { return SetSorting("sortpatch", element->szContent); }
EOSSTS CDbConfigImpl::EnterReportinquirySortsize(OsXmlCallback* element) { return SetSorting("sortsize", element->szContent); }
EOSSTS CDbConfigImpl::EnterReportinquirySortapp(OsXmlCallback* element) { return SetSorting("sortapp", element->szContent); }
// clang-format on

EOSSTS CDbConfigImpl::EnterReportinquiryInquiryflatbed(OsXmlCallback*)
{
    m_savedflatbed = m_flatbed;
    m_flatbed = true;
    Add("inquiryflatbed");
    Add("metertypeenabled_flatbed");
    Add("calibrationtypeenabled_flatbed");
    return OS_STS_SUCCESS;
}

EOSSTS CDbConfigImpl::ExitReportinquiryInquiryflatbed(OsXmlCallback*)
{
    m_flatbed = m_savedflatbed;
    return OS_STS_SUCCESS;
}

EOSSTS CDbConfigImpl::EnterReportinquiryInquiryflatbedaccessory(OsXmlCallback*)
{
    Add("inquiryflatbedaccessory");
    return OS_STS_SUCCESS;
}

EOSSTS CDbConfigImpl::EnterReportinquiryStamp(OsXmlCallback*)
{
    Add("stamp");
    return OS_STS_SUCCESS;
}

EOSSTS CDbConfigImpl::EnterReportinquiryDevdevicelist(OsXmlCallback* element)
{
    SetString("devdevicelist", element->szContent);
    return OS_STS_SUCCESS;
}

EOSSTS CDbConfigImpl::EnterReportinquiryFlatbedDevicefriendlyname(OsXmlCallback* element)
{
    SetString("devicefriendlyname_flatbed", element->szContent);
    return OS_STS_SUCCESS;
}
