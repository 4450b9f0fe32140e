#pragma once
// The compiler of the capability database's sources: database.dez, labels.dez and lookup.dez become the compact forms
// that the driver carries as resources. Only the build calls it, through the driver's own entry point.
//
//     <task><include>FOLDER</include><source>FOLDER</source><destination>FOLDER</destination><target>product</target></task>
//
// A symbol that the headers don't define doesn't fail the compile: it prints a line that begins "Unrecognized".

#include <map>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "os/core/os_def.h"
#include "os/xml/os_cosxml.h"

extern "C" const char* DezEntry(const char* task);  // the reply stands until the next call

// What a symbol of the headers names.
enum EDBTAGTYPE : int32_t {
    DB_TAGTYPE_BUILTIN = 257,  // "ACCESS" to "DEVICEDATA"
    DB_TAGTYPE_ID = 513,
    DB_TAGTYPE_BIN = 514,
    DB_TAGTYPE_CONTAINERTYPE = 515,
    DB_TAGTYPE_DATATYPE = 516,
    DB_TAGTYPE_ACCESS = 517,
    DB_TAGTYPE_ENUM = 518,
    DB_TAGTYPE_DEVICEDATA = 519,
    DB_TAGTYPE_GROUP = 520,
    DB_TAGTYPE_BOOL = 770,
};

class CDez {
public:
    const char* DezEntry(const char* task);

private:
    EOSSTS ParseTask(const char* task);
    EOSSTS Validate();
    EOSSTS Compile();
    EOSSTS CompileDatabase();
    EOSSTS CompileLanguage();
    EOSSTS CompileLookup();

    // Symbols
    struct Symbol {
        int32_t value;
        EDBTAGTYPE type;
    };
    using SymbolTable = std::unordered_map<std::string, Symbol>;
    EOSSTS LoadLookupTable();
    void LookupAddToTable(SymbolTable& table, std::string_view name, EDBTAGTYPE type, int32_t value);
    EOSSTS LoadLookupEnum(const std::string& file, const char* prefix, SymbolTable& table);
    EOSSTS LookupLoadCDatabase(const std::string& file);
    const Symbol* LookupInTable(const SymbolTable& table, std::string_view text) const;
    const Symbol* Find(std::string_view name) const;
    int32_t LookupString(const char* name) const;
    int32_t Resolve(const char* name, const char* complaint, const char* logged = nullptr) const;

    // Sources and their includes
    EOSSTS OpenSource(const std::string& path, bool main);
    EOSSTS MergeSource(const char* mergetemplate, const char* root);
    EOSSTS MergeItem(OsXmlCallback* callback, const std::string& key, std::string attributes);
    EOSSTS CompileSource(const char* name, const char* mergetemplate, const char* root, const char* compiletemplate);
    EOSSTS WriteForm(const char* name);
    OS_XML_HANDLER(CDez, MergeDbEnterDbId);
    OS_XML_HANDLER(CDez, MergeLanguageEnterItem);

    // database.dez
    OS_XML_HANDLER(CDez, DbEnterDb);
    OS_XML_HANDLER(CDez, DbExitDb);
    OS_XML_HANDLER(CDez, DbExitHeader);
    OS_XML_HANDLER(CDez, DbEnterContainer);
    OS_XML_HANDLER(CDez, DbExitEnum);
    OS_XML_HANDLER(CDez, DbExitRange);
    OS_XML_HANDLER(CDez, DbExitString);
    OS_XML_HANDLER(CDez, DbEnterBin);
    OS_XML_HANDLER(CDez, DbEnterAccess);
    OS_XML_HANDLER(CDez, DbEnterDefault);
    OS_XML_HANDLER(CDez, DbEnterDefaultnum);
    OS_XML_HANDLER(CDez, DbEnterDefaultString);
    OS_XML_HANDLER(CDez, DbEnterDefaultenum);
    OS_XML_HANDLER(CDez, DbEnterCurrentenum);
    OS_XML_HANDLER(CDez, DbEnterMin);
    OS_XML_HANDLER(CDez, DbEnterMax);
    OS_XML_HANDLER(CDez, DbEnterStep);
    OS_XML_HANDLER(CDez, DbEnterMaxstringsize);

    // lookup.dez
    OS_XML_HANDLER(CDez, EnterLookup);
    OS_XML_HANDLER(CDez, ExitLookup);
    OS_XML_HANDLER(CDez, EnterLookupItem);
    OS_XML_HANDLER(CDez, ExitLookupItem);
    OS_XML_HANDLER(CDez, EnterDbId);
    OS_XML_HANDLER(CDez, EnterLexiconId);
    OS_XML_HANDLER(CDez, EnterTwainGroup);
    OS_XML_HANDLER(CDez, EnterTwainLexicon);
    OS_XML_HANDLER(CDez, EnterEnum);
    OS_XML_HANDLER(CDez, ExitEnum);
    OS_XML_HANDLER(CDez, EnterDbIdEnum);
    OS_XML_HANDLER(CDez, EnterLexiconIdEnum);

    // labels.dez
    OS_XML_HANDLER(CDez, EnterLabelLabels);
    OS_XML_HANDLER(CDez, ExitLabelLabels);
    OS_XML_HANDLER(CDez, ExitLabelItem);
    OS_XML_HANDLER(CDez, EnterLabelLabel);
    OS_XML_HANDLER(CDez, EnterLabelComment);
    OS_XML_HANDLER(CDez, EnterLabelText);

    struct Task {
        std::string include;
        std::string source;
        std::string destination;
        std::string target;
        std::string oslib;  // accepted and not used
    };
    // One bin of the capability that is being compiled.
    struct Bin {
        int32_t access = 0;
        int32_t defaultenum = 0;
        std::vector<int32_t> defaultlist;
        std::vector<int32_t> currentlist;
        int32_t defaultnum = 0;
        int32_t min = 0;
        int32_t max = 0;
        int32_t step = 0;
        int32_t maxstringsize = 0;
        std::string defaultstring;
    };
    struct Container {
        int32_t id = 0;
        int32_t datatype = 0;
        int32_t devicedata = 0;
        int32_t bin = 0;
        std::map<int32_t, Bin> bins;
    };
    struct Language {
        std::string name;
        size_t bytes = 0;
        int count = 0;
    };

    Bin& CurrentBin() { return m_container.bins[m_container.bin]; }
    EOSSTS ExitContainer(const char* tag, void (CDez::*content)(const Bin&));
    void AppendEnum(const Bin& bin);
    void AppendRange(const Bin& bin);
    void AppendString(const Bin& bin);
    void Append(const char* tag, int32_t number);  // as an element with the number in hexadecimal
    void Append(const char* tag, const char* text);
    void PutRoot(const char* name);

    Task m_task;
    bool m_labels = false;  // what is to be compiled
    bool m_lookup = false;
    bool m_database = false;
    SymbolTable m_symbols;
    SymbolTable m_languages;
    int32_t m_lastvalue = 0;  // of the symbol read last

    std::vector<std::string> m_chain;  // the files being read, each included by the one before it
    std::vector<std::string> m_includes;
    std::string m_text;  // the source, with the items of its includes
    std::string m_merged;
    std::set<std::string> m_seen;  // keys taken by the merge, in lower case

    std::string m_form;  // what has been compiled so far
    int m_records = 0;
    int m_values = 0;
    Container m_container;
    int m_fields = 0;  // of a lookup item: 1 symbol, 2 keyword, 4 driver keyword, 8 group
    int m_symbolcount = 0;
    int m_keywordcount = 0;
    std::string m_label;  // key of the label being compiled
    size_t m_keybytes = 0;
    std::vector<Language> m_texts;
    size_t m_expected = 0;  // language that comes next
};
