#pragma once
// The store behind CDbConfig, and the handlers by which report inquiries fill it.

#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "db/core/db_types.h"
#include "os/xml/os_cosxml.h"

class CDbConfigImpl {
public:
    explicit CDbConfigImpl(CDatabase* database);
    ~CDbConfigImpl();

    // The existence of an entry is itself the fact, whatever its text and number hold.
    struct Entry {
        std::string text;
        bool hastext = false;
        int64_t number = 0;
    };

    // An id with everything that makes it the key of an entry, at most 255 characters.
    class Key {
    public:
        Key(std::string_view id, EDBCONFIGTARGET target);
        Key& operator+=(std::string_view part);
        operator std::string_view() const { return {m_text, m_length}; }
        const char* c_str() const { return m_text; }

    private:
        char m_text[256];
        size_t m_length = 0;
    };

    Key RangeKey(const char* id, EDBCONFIGTARGET target, const char* ending) const;

    Entry& Add(std::string_view key);  // the existing entry, or a new one
    Entry* Find(std::string_view key);
    void Delete(std::string_view key);
    bool IsEmpty() const;
    // The first key behind (or at) a key, when it has the prefix: the rest of that key, else null.
    const char* ValueFrom(std::string_view key, bool behind, std::string_view prefix) const;
    void SetString(std::string_view key, const char* text);
    void SetNumber(std::string_view key, int64_t number);

    bool LoadReportInquiry(const char* text, size_t length, bool interfaceopen, bool imageprocessing,
                           EDBID_FIRMWARE firmware);
    bool ProcessReportInquiry(const char* model, CDev* dev);
    bool ProcessReportInquiryXml(const char* prefix, const char* xml, EDBID_FIRMWARE firmware);
    const char* UseLanguage(bool scannermodule, EDBID_FIRMWARE firmware);
    const char* GetModelDb() const { return m_hasmodeldb ? m_modeldb.c_str() : nullptr; }
    void Dump() const;

    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquiryRange);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquiryRangeId);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquiryRangeRangemin);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquiryRangeRangemax);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquiryEnum);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquiryEnumId);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquiryEnumValue);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquiryString);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquiryStringId);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquiryStringValue);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquirySupportedId);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquirySortbarcode);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquirySortmultifeed);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquirySortpatch);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquirySortsize);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquirySortapp);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquiryInquiryflatbed);
    OS_XML_HANDLER(CDbConfigImpl, ExitReportinquiryInquiryflatbed);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquiryInquiryflatbedaccessory);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquiryStamp);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquiryDevdevicelist);
    OS_XML_HANDLER(CDbConfigImpl, EnterReportinquiryFlatbedDevicefriendlyname);

private:
    // The texts that the modules reported before the open was complete.
    enum Inquiry { Adf, AdfOpenModule, AdfOpenProcessing, Flatbed, FlatbedOpenModule, FlatbedOpenProcessing, Inquiries };

    bool NewReader();
    bool LoadDbConfig();
    bool DispatchDbConfig(const char* name);
    bool Merge(Inquiry which, CDev* dev);
    bool MergeSorter();
    bool SetSheetLimit(const char* id);
    void AddDerivedFacts();  // that follow from what was reported
    EDBCONFIGTARGET FirmwareTarget() const;
    EDBCONFIGTARGET TargetOf(const char* const* ids, size_t count) const;
    std::string WithPrefix(const char* id) const;
    EOSSTS SetId(const char* id);
    EOSSTS SetLimit(const char* content, bool max);
    EOSSTS SetSorting(const char* name, const char* content);

    // An entry stays at its place until it is deleted. The scan thread and the front end's event thread come here, too.
    std::map<std::string, Entry, std::less<>> m_entries;
    mutable std::recursive_mutex m_lock;
    CDatabase* m_database;
    COsXml* m_reader = nullptr;
    std::string m_dbconfig;
    bool m_hasdbconfig = false;
    std::string m_modeldb;  // the model's <db> element, with its tags
    bool m_hasmodeldb = false;
    std::string m_inquiries[Inquiries];
    std::string m_prefix;    // before the ids of an image-processing module's or the sorter's inquiry
    std::string m_id;        // of the element being merged
    bool m_flatbed = false;  // the inquiry speaks of the flatbed
    bool m_savedflatbed = false;
    bool m_processing = false;  // it comes from the image-processing module's interface open
};
