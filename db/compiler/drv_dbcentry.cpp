// Turns one build task, given as XML text, into compiled forms in the destination folder and
// replies with a success or fail element. The free entry function starts the services and hands
// the task to a CDez, which parses and validates it, loads the symbols and then compiles each
// source chosen. A compile reads the source with its includes, merges them into m_text and
// dispatches that text to handlers, which build m_form. Because m_text, m_form, the include lists
// and the counters are shared by the compiles, each form must be written out before the next
// source is started.
#define OS_UNIT "drv_dbcentry"
#include "db/compiler/drv_dbcentry.h"

#include <strings.h>

#include <algorithm>
#include <cstring>

#include "db/core/db_text.h"
#include "os/config/os_coscfg.h"
#include "os/config/os_services.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/xml/os_cosresource.h"

namespace {

constexpr char kDezSuccess[] = "<status>success</status>";
constexpr char kDezFail[] = "<status>fail</status>";
constexpr int kDezAtomIncrement = 8192;

constexpr char kDezIdentity[] =
    "<arguments>\n"
    "\t<uniquename>driver</uniquename>\n"
    "\t<entity>driver</entity>\n"
    "\t<loglevel>0</loglevel>\n"
    "</arguments>";

// The services, with an identity of their own, for as long as a compile runs.
class DezServices {
public:
    // The former g_szOsXml is saved before it is overwritten, and the identity is in place before
    // the services start.
    DezServices() : m_former(g_szOsXml)
    {
        COsCfg::SetEnv("ZOR_LOGCOLLECTORXMLOVERRIDE", "disabled");
        g_szOsXml = kDezIdentity;
        OsServicesStart(nullptr, 1);
    }
    ~DezServices()
    {
        // The services stop before the former identity comes back, so they run under the driver
        // identity to their end.
        OsServicesStop();
        g_szOsXml = m_former;
    }

private:
    const char* const m_former;
};

// Opens the resource just to learn whether it is there; nothing is read from it.
bool DezHasResource(const char* name)
{
    COsResource resource;
    return resource.Open(OS_RESOURCE_LOCAL, name) == OS_STS_SUCCESS;
}

// A mapped source file, without a byte-order mark.
class DezFile {
public:
    // Maps the file read-only and takes its length from the memory settings of the mapping. If
    // either step fails, m_text keeps its null data pointer, which is what operator bool tests.
    explicit DezFile(const std::string& path)
        : m_view(g_posmem->SharedAlloc(OS_SHAREDALLOC_OPEN, path.c_str(), 0, 0, 0, OS_SHAREDLOCK_NONE,
                                       OS_SHAREDFLAG_READONLY | OS_SHAREDFLAG_QUIET, OS_UNIT, __LINE__))
    {
        OsMemSettings settings;
        if (!m_view) {
            OsLogSerious("OsMemSharedAllocReadonly failed...");
        } else if (g_posmem->GetSettings(static_cast<const void*>(m_view), &settings, false) != OS_STS_SUCCESS) {
            OsLogSerious("OsMemGetSettings failed...");
        } else {
            m_text = DbWithoutMark({static_cast<const char*>(m_view), settings.size});
        }
    }
    ~DezFile() { OS_HERE.Free(m_view); }

    explicit operator bool() const { return m_text.data() != nullptr; }
    // The view points into the mapping and is valid only while this object lives. Whoever needs
    // the text for longer must copy it, as OpenSource does for the main file.
    std::string_view Text() const { return m_text; }

private:
    void* const m_view;
    std::string_view m_text;
};

}  // namespace

const char* DezEntry(const char* task)
{
    // The reply is static so that the pointer outlives the call, and a second call overwrites it.
    // It starts as a failure, so every early return and a caught exception report one without
    // further work.
    static char s_szReply[256];
    COsString::SStrCpy(s_szReply, sizeof(s_szReply), kDezFail);

    // Declared ahead of the checks, so the services run before g_posmem is looked at and stop on
    // every return, after the CDez has been deleted.
    const DezServices services;
    if (!g_posmem)
        return s_szReply;
    if (!task) {
        OsLogSerious("a_szTask is null");
        return s_szReply;
    }
    CDez* dez = OsNew<CDez>();
    if (!dez) {
        OsLogSerious("OsMemNew failed...");
        return s_szReply;
    }
    // An exception from the compile is logged here and does not reach the caller. Control then
    // goes on to OsDelete, so the object is freed on both ways.
    try {
        COsString::SStrCpy(s_szReply, sizeof(s_szReply), dez->DezEntry(task));
    } catch (const std::exception& exception) {
        OsLogSerious("%s", exception.what());
    }
    OsDelete(dez);
    return s_szReply;
}

const char* CDez::DezEntry(const char* task)
{
    OsLogDebug("CDez::DezEntry <%s>", task);
    // The order matters, since each step needs the one before: Validate reads the folders that
    // ParseTask stored, and the handlers run by Compile look up symbols that LoadLookupTable has
    // read. The first failure ends the chain and picks the word for the log; a failed Validate is
    // logged as ParseTask too.
    const char* const complaint = ParseTask(task) != OS_STS_SUCCESS || Validate() != OS_STS_SUCCESS ? "ParseTask"
                                  : LoadLookupTable() != OS_STS_SUCCESS                             ? "Lookup"
                                  : Compile() != OS_STS_SUCCESS                                     ? "Compile"
                                                                                                    : nullptr;
    if (complaint) {
        OsLogSerious("%s failed...<%s>", complaint, task);
        return kDezFail;
    }
    OsLogDebug("CDez::DezEntry success");
    return kDezSuccess;
}

EOSSTS CDez::ParseTask(const char* task)
{
    COsXml xml;
    if (xml.DocumentLoad(task) != OS_STS_SUCCESS) {
        OsLogSerious("DocumentLoad failed...<%s>", task);
        return OS_STS_FAIL;
    }
    const struct {
        const char* name;
        std::string& value;
    } elements[] = {
        {"include", m_task.include}, {"source", m_task.source}, {"destination", m_task.destination},
        {"target", m_task.target},   {"oslib", m_task.oslib},
    };
    // Walks the children of the root in any order. Names that are not in the table are passed
    // over, and when an element is repeated the last content stands.
    for (EOSSTS more = xml.NodeChild(); more == OS_STS_SUCCESS; more = xml.NodeSibling()) {
        char name[64];
        char content[1024];
        if (xml.NodeGetName(name, sizeof(name)) != OS_STS_SUCCESS) {
            OsLogSerious("NodeGetName failed...<%s>", task);
            return OS_STS_FAIL;
        }
        if (xml.NodeGetContent(content, sizeof(content)) != OS_STS_SUCCESS) {
            OsLogSerious("NodeGetContent failed...<%s>", task);
            return OS_STS_FAIL;
        }
        for (const auto& element : elements)
            if (std::strcmp(name, element.name) == 0)
                element.value = content;
    }
    if (m_task.source.empty() || m_task.destination.empty() || m_task.target.empty()) {
        OsLogSerious("Source, destination or target missing...<%s>", task);
        return OS_STS_FAIL;
    }
    // Without an include folder the source folder serves as one. The other optional element,
    // oslib, simply stays empty.
    if (m_task.include.empty())
        m_task.include = m_task.source;
    return OS_STS_SUCCESS;
}

// Decides what is compiled. A product takes from its own resources what has no source.
EOSSTS CDez::Validate()
{
    // A component must bring labels.dez and lookup.dez and has no database step. A product must
    // bring database.dez, but may lack the other two if the LABELS and LOOKUP resources exist; a
    // missing file then leaves its flag false and Compile skips it.
    const bool product = m_task.target == "product";
    if (!product && m_task.target != "component") {
        OsLogSerious("Unrecognized target...<%s>", m_task.target.c_str());
        return OS_STS_FAIL;
    }
    m_labels = COsFile::Exists((m_task.source + "/labels.dez").c_str());
    if (!m_labels && !product) {
        OsLogSerious("labels.dez is missing...<%s>", m_task.source.c_str());
        return OS_STS_FAIL;
    }
    if (!m_labels && !DezHasResource("LABELS")) {
        OsLogSerious("labels.dez and LABELS resource is missing...<%s>", m_task.source.c_str());
        return OS_STS_FAIL;
    }
    m_lookup = COsFile::Exists((m_task.source + "/lookup.dez").c_str());
    if (!m_lookup && (!product || !DezHasResource("LOOKUP"))) {
        OsLogSerious("lookup.dez is missing...");
        return OS_STS_FAIL;
    }
    m_database = product;
    if (m_database && !COsFile::Exists((m_task.source + "/database.dez").c_str())) {
        OsLogSerious("database.dez is missing...");
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

EOSSTS CDez::Compile()
{
    // Runs the chosen steps one after the other and stops at the first failure. A form that an
    // earlier step has written stays in the destination.
    EOSSTS status = m_database ? CompileDatabase() : OS_STS_SUCCESS;
    if (status == OS_STS_SUCCESS && m_labels)
        status = CompileLanguage();
    if (status == OS_STS_SUCCESS && m_lookup)
        status = CompileLookup();
    return status;
}

// Reads a source and the files that it includes. Only the main file's text is kept; the names of all includes are, and
// the merge takes their items.
EOSSTS CDez::OpenSource(const std::string& path, bool main)
{
    OsLogDebug("CDez::OpenSource <%s> %d", path.c_str(), main);
    const DezFile file(path);
    if (!file)
        return OS_STS_FAIL;
    COsXml xml;
    xml.SetAtomIncrement(kDezAtomIncrement);
    if (xml.DocumentLoad(file.Text().data(), static_cast<int>(file.Text().size())) != OS_STS_SUCCESS) {
        OsLogSerious("DocumentLoad failed...");
        return OS_STS_FAIL;
    }

    // The chain holds only the files still open above this one, since each is popped when it is
    // done. Two includes may therefore both name a third file; only a file that leads back to
    // itself is refused. After a failure the chain is left as it is, and CompileSource clears it
    // before the next use.
    m_chain.push_back(path);
    char includes[8192];
    if (xml.NodeGetProperty("include", includes, sizeof(includes)) == OS_STS_SUCCESS) {
        // Included names are relative to the folder of the file that names them: "/a/b.dez" gives
        // "/a/". A path without a slash gives an empty folder, because npos + 1 is 0.
        const std::string folder = path.substr(0, path.find_last_of('/') + 1);
        std::vector<std::string> names;
        // The tokenizer keeps its place in this local variable, so the recursive call inside the
        // loop can split its own list without disturbing this one.
        char* state = nullptr;
        for (const char* name = COsString::SStrTok(includes, ",", &state); name;
             name = COsString::SStrTok(nullptr, ",", &state)) {
            const std::string included = folder + name;
            OsLogDebug("CDez::OpenSource include <%s>", included.c_str());
            // A file must not include itself, on whatever way round.
            if (std::any_of(m_chain.begin(), m_chain.end(),
                            [&](const std::string& open) { return strcasecmp(open.c_str(), included.c_str()) == 0; })) {
                OsLogSerious("File Includes Itself");
                return OS_STS_FAIL;
            }
            if (OpenSource(included, false) != OS_STS_SUCCESS) {
                OsLogSerious("OpenSource Failed to Open Included File");
                return OS_STS_FAIL;
            }
            names.push_back(name);
        }
        // Added after the loop, so the names from nested files come before those of the file that
        // includes them. If the source names b,c and b names d, the list is d, b, c, and
        // MergeSource, going backwards, takes c, b, d.
        m_includes.insert(m_includes.end(), names.begin(), names.end());
    }
    m_chain.pop_back();
    // Assigning to m_text copies the characters, which is needed because the mapping goes away
    // when file is destroyed.
    if (main)
        m_text = file.Text();
    return OS_STS_SUCCESS;
}

// Replaces the source's text by the items of the source and of all includes. The first item of a key wins: those of the
// source, then those of the includes, the last named one first.
EOSSTS CDez::MergeSource(const char* mergetemplate, const char* root)
{
    m_merged.clear();
    m_seen.clear();
    COsXml xml;
    xml.SetAtomIncrement(kDezAtomIncrement);
    if (xml.DispatchAddObject("this", "CDez", this) != OS_STS_SUCCESS) {
        OsLogSerious("DispatchAddObject failed on merge");
        return OS_STS_FAIL;
    }
    if (xml.DispatchLoad(mergetemplate) != OS_STS_SUCCESS) {
        OsLogError("DispatchLoad failed...");
        return OS_STS_FAIL;
    }
    // Parses one text and dispatches it to the merge handlers in a single step. The same COsXml
    // and template serve all texts, while m_seen and m_merged carry the result from one to the
    // next.
    const auto merge = [&xml](std::string_view text) {
        if (xml.DocumentLoadAndDispatch(text.data(), static_cast<int>(text.size()), nullptr) == OS_STS_SUCCESS)
            return true;
        OsLogError("DocumentLoadAndDispatch failed...");
        return false;
    };
    // The source goes first so that its keys are in m_seen before an include can claim them.
    if (!merge(m_text))
        return OS_STS_FAIL;
    for (auto name = m_includes.rbegin(); name != m_includes.rend(); ++name) {
        const DezFile file(m_task.source + '/' + *name);
        if (!file) {
            OsLogError("Read failed...");
            return OS_STS_FAIL;
        }
        if (!merge(file.Text()))
            return OS_STS_FAIL;
    }
    // m_text is replaced only now, since it was itself the first input. The new root has no
    // attributes, and within it stands only what the merge handlers appended.
    m_text = '<' + std::string(root) + ">\r\n" + m_merged + "\r\n</" + root + ">\r\n";
    return OS_STS_SUCCESS;
}

// An item with a remove attribute keeps its key from the result.
EOSSTS CDez::MergeItem(OsXmlCallback* callback, const std::string& key, std::string attributes)
{
    // Keys are compared in lower case, so "Abc" and "ABC" are one item. The lambda takes unsigned
    // char because tolower is undefined for negative values other than EOF.
    std::string folded = key;
    std::transform(folded.begin(), folded.end(), folded.begin(), [](unsigned char c) { return std::tolower(c); });
    char remove[256];
    // The key is taken before the remove attribute is looked at. An item marked remove in the
    // source thus also shuts out the item of the same key in every include.
    const bool first = m_seen.insert(folded).second;
    if (!first || callback->posxml->NodeGetProperty("remove", remove, sizeof(remove)) == OS_STS_SUCCESS)
        return OS_STS_SUCCESS;
    m_merged.append("<").append(callback->szTag).append(attributes).append(">").append(callback->szContent);
    m_merged.append("</").append(callback->szTag).append(">\r\n");
    return OS_STS_SUCCESS;
}

// Rebuilds the start tag from id, type and device alone, so other attributes do not reach the
// merged text. An item with id "A" and type "B" gives " id='A' type='B'" and the key "A".
EOSSTS CDez::MergeDbEnterDbId(OsXmlCallback* callback)
{
    std::string key;
    std::string attributes;
    for (const char* const name : {"id", "type", "device"}) {
        char value[256];
        if (callback->posxml->NodeGetProperty(name, value, sizeof(value)) != OS_STS_SUCCESS)
            continue;
        attributes.append(" ").append(name).append("='").append(value).append("'");
        // Only id may supply the key. If it is missing, type and device leave the key empty and
        // the item fails below.
        if (key.empty())
            key = name == std::string_view("id") ? value : "";
    }
    if (key.empty()) {
        OsLogError("Unable to get id property.");
        return OS_STS_FAIL;
    }
    return MergeItem(callback, key, attributes);
}

EOSSTS CDez::MergeLanguageEnterItem(OsXmlCallback* callback)
{
    // The key is the content of the first child, the <label>.
    char key[8192];
    // The position is saved and restored around the step down to the child, and the pop comes
    // before the test of found so that a failure restores it as well. MergeItem then reads the
    // properties of the item itself.
    callback->posxml->NodePush();
    const bool found = callback->posxml->NodeChild() == OS_STS_SUCCESS &&
                       callback->posxml->NodeGetContent(key, sizeof(key)) == OS_STS_SUCCESS;
    callback->posxml->NodePop();
    if (!found) {
        OsLogError("Unable to get <item> child");
        return OS_STS_FAIL;
    }
    return MergeItem(callback, key, "");
}

// Reads a source and runs it through the handlers of its template; they leave the form in m_form.
EOSSTS CDez::CompileSource(const char* name, const char* mergetemplate, const char* root, const char* compiletemplate)
{
    // Clears what the previous source left behind, above all m_form, to which the handlers only
    // append.
    m_includes.clear();
    m_chain.clear();
    m_form.clear();
    const std::string path = m_task.source + '/' + name;
    if (const EOSSTS status = OpenSource(path, true)) {
        OsLogSerious("OpenSource failed...<%s>", path.c_str());
        return status;
    }
    // A source without includes skips the merge and is compiled from its text as read. Duplicate
    // keys and remove attributes are dealt with only in the merge, so they pass through to the
    // handlers in that case.
    if (mergetemplate && !m_includes.empty()) {
        if (const EOSSTS status = MergeSource(mergetemplate, root)) {
            OsLogSerious("MergeDbSource failed...");
            return status;
        }
    }

    COsXml xml;
    xml.SetAtomIncrement(kDezAtomIncrement);
    // The object is registered under "this" because the templates name their handlers as
    // this.Something.
    if (xml.DispatchAddObject("this", "CDez", this) != OS_STS_SUCCESS ||
        xml.DispatchLoad(compiletemplate) != OS_STS_SUCCESS) {
        OsLogSerious("ParseLoad failed...");
        return OS_STS_FAIL;
    }
    if (xml.DocumentLoad(m_text.c_str(), static_cast<int>(m_text.size())) != OS_STS_SUCCESS) {
        OsLogSerious("DocumentLoad failed...");
        return OS_STS_FAIL;
    }
    if (xml.Dispatch(nullptr) != OS_STS_SUCCESS) {
        OsLogSerious("Parse failed...");
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

EOSSTS CDez::WriteForm(const char* name)
{
    const std::string path = m_task.destination + '/' + name;
    COsFile file;
    if (file.Open(path.c_str(), OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_EXCLUSIVE) != OS_STS_SUCCESS) {
        OsLogSerious("Open failed...<%s>", path.c_str());
        return OS_STS_FAIL;
    }
    size_t written = 0;
    // A short write counts as a failure even if the call itself succeeds.
    if (file.Write(m_form.data(), m_form.size(), &written) != OS_STS_SUCCESS || written != m_form.size()) {
        OsLogSerious("Write failed...<%s>", path.c_str());
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

// The number is written without padding, and a negative one as its 32-bit pattern: 26 becomes 1a
// and -1 becomes ffffffff.
void CDez::Append(const char* tag, int32_t number)
{
    char digits[16];
    COsString::SStrPrintf(digits, sizeof(digits), "%x", static_cast<unsigned>(number));
    Append(tag, digits);
}

// The text goes in as it stands, without escaping, so the caller must pass something that is valid
// inside an element.
void CDez::Append(const char* tag, const char* text)
{
    m_form.append("<").append(tag).append(">").append(text).append("</").append(tag).append(">");
}

// Puts the root's start tag before the finished form. It states the whole length, and the counts less one.
void CDez::PutRoot(const char* name)
{
    const auto root = [&](size_t length) {
        char text[128];
        COsString::SStrPrintf(text, sizeof(text), "<%s bytes='%06zx' records='%06x' enums='%06x'>", name, length,
                              static_cast<unsigned>(m_records - 1), static_cast<unsigned>(m_values - 1));
        return std::string(text);
    };
    // The tag counts itself in the length, so it is built once with 0 to measure it. Padding to
    // six digits keeps both versions equally long while the length fits in them. For "db" with
    // six-digit counts the tag has 51 characters; with 100 bytes of form it states 151, written
    // 000097.
    m_form.insert(0, root(root(0).size() + m_form.size()));
}
