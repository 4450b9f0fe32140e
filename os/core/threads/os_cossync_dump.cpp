// Writes two kinds of text files for diagnosis. COsSync::Dump needs no object and lists sizes and
// offsets of the record's structures as this program was built; COsSyncImpl::DumpShare prints the
// values in the record that one object uses. Both collect the whole text in memory and write it at
// the end; a failed write is logged, but the caller isn't told. The record's mutex isn't taken, so
// a dump doesn't wait for its holder, but the values can stem from different moments.
#define OS_UNIT "os_cossync"
// Diagnostic files in the log folder: the layout of a record, and the content of a live one.

#include <atomic>
#include <cstdarg>
#include <cstdio>

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/threads/os_cossyncimpl.h"
#include "os/files/os_cosfile.h"

// Shared by all objects of the process, and atomic so that two threads dumping at once get
// different numbers.
static std::atomic<int> s_iSyncDumps{0};

static std::string SyncLogFolder()
{
    return OsCfgSetting(OS_CFGTAG_LOGDIRECTORY);
}

// One call adds at most 1023 characters; the rest is cut off. The attribute lets the compiler
// check the values, from argument 3 on, against the format in argument 2.
__attribute__((format(printf, 2, 3))) static void SyncPrint(std::string& text, const char* format, ...)
{
    char line[1024];
    va_list values;
    va_start(values, format);
    vsnprintf(line, sizeof line, format, values);
    va_end(values);
    text += line;
}

static void SyncPrintLayout(std::string& text, const char* name, size_t size)
{
    SyncPrint(text, "%s(%d)\r\n%s\r\n", name, static_cast<int>(size), std::string(32, '~').c_str());
}

static void SyncPrintField(std::string& text, const char* name, size_t offset, size_t size, int count = 0,
                           size_t element = 0)
{
    // Dots fill the name up to 21 characters so that the columns line up: u64Pid has 6 and gets
    // 15. A name longer than 21 would make the unsigned subtraction wrap to a huge length.
    SyncPrint(text, "%s%s%5d %5d", name, std::string(21 - std::string(name).size(), '.').c_str(), static_cast<int>(offset),
              static_cast<int>(size));
    if (count)
        SyncPrint(text, " [%d][%d]", count, static_cast<int>(element));
    text += "\r\n";
}

// sizeof doesn't evaluate its operand, so the null pointer isn't followed. The macro expects a
// string named text where it is used.
#define SYNC_FIELD(record, field) \
    SyncPrintField(text, #field, offsetof(record, field), sizeof(static_cast<record*>(nullptr)->field))

// Processes that map the same record must agree on these numbers; the dumps of two programs can be
// compared for that.
void COsSync::Dump()
{
    std::string text;
    SyncPrintLayout(text, "OsSyncObject", sizeof(OsSyncObject));
    SYNC_FIELD(OsSyncObject, u64OsSyncMode);
    SYNC_FIELD(OsSyncObject, u64Pid);
    SYNC_FIELD(OsSyncObject, u64Tid);
    SYNC_FIELD(OsSyncObject, u64Object);
    SYNC_FIELD(OsSyncObject, u64FlagIndex);
    text += "\r\n";
    SyncPrintLayout(text, "OsSyncFlag", sizeof(OsSyncFlag));
    SYNC_FIELD(OsSyncFlag, u64OsSyncType);
    SYNC_FIELD(OsSyncFlag, szName);
    SYNC_FIELD(OsSyncFlag, u64ReferenceCount);
    SYNC_FIELD(OsSyncFlag, vi64Condition);
    SYNC_FIELD(OsSyncFlag, vi64ManualReset);
    SYNC_FIELD(OsSyncFlag, vu64Mutex);
    text += "\r\n";
    SyncPrintLayout(text, "OsSyncPublic", sizeof(OsSyncPublic));
    SYNC_FIELD(OsSyncPublic, u64Size);
    SYNC_FIELD(OsSyncPublic, u64OsSyncStruct);
    SyncPrintField(text, "aossyncobject", offsetof(OsSyncPublic, aossyncobject), sizeof(OsSyncPublic::aossyncobject),
                   kSyncObjects, sizeof(OsSyncObject));
    SyncPrintField(text, "aossyncflag", offsetof(OsSyncPublic, aossyncflag), sizeof(OsSyncPublic::aossyncflag), kSyncFlags,
                   sizeof(OsSyncFlag));
    text += "\r\n";
    SyncPrintLayout(text, "OsSyncPrivate", sizeof(OsSyncPrivate));
    SYNC_FIELD(OsSyncPrivate, pthreadmutext);
    SYNC_FIELD(OsSyncPrivate, pthreadcondt);
    text += "\r\n";
    SyncPrintLayout(text, "OsSyncGroup", sizeof(OsSyncGroup));
    SYNC_FIELD(OsSyncGroup, ossyncpublic);
    SYNC_FIELD(OsSyncGroup, ossyncprivate);
    text += "\r\n";

    if (COsFile::WriteFile((SyncLogFolder() + "/ossync.txt").c_str(), text.c_str()) != OS_STS_SUCCESS)
        OsLogError("sync>>> unable to dump ossync.txt file...");
}

#undef SYNC_FIELD

// The values can come from memory that other processes write, so one outside the table gives the
// first name: 7 prints as Undefined.
template <size_t count>
static const char* SyncName(const char* const (&names)[count], uint64_t value)
{
    return value < count ? names[value] : names[0];
}

static void SyncPrintBytes(std::string& text, const char* name, const unsigned char (&bytes)[128])
{
    text += name;
    for (const unsigned char byte : bytes)
        SyncPrint(text, "%02x ", byte);
    text += "\r\n";
}

static void SyncPrintRecord(std::string& text, const OsSyncGroup& group, const char* path)
{
    static constexpr const char* kModes[] = {"Undefined", "Create", "Open", "Last"};
    static constexpr const char* kTypes[] = {"Undefined", "Event", "Mutex", "Last"};
    static constexpr const char* kStructs[] = {"Undefined", "Unnamed", "Named", "Group", "Last"};
    const std::string rule = std::string(48, '~') + "\r\n";
    // The formats %lld and %llu need exactly these types, which uint64_t needn't be. Counters are
    // shown signed, so one that fell below zero reads as -1 and not as a huge number.
    const auto number = [](uint64_t value) { return static_cast<long long>(value); };
    const auto identity = [](uint64_t value) { return static_cast<unsigned long long>(value); };

    SyncPrint(text, "OsSyncPublic(%s)\r\n%s", path, rule.c_str());
    SyncPrint(text, "u64Size................%lld\r\n", number(group.ossyncpublic.u64Size));
    SyncPrint(text, "u64OsSyncStruct........%s\r\n\r\n", SyncName(kStructs, group.ossyncpublic.u64OsSyncStruct));

    text += "OsSyncObject\r\n" + rule;
    for (int index = 0; index < kSyncObjects; ++index) {
        const OsSyncObject& user = group.ossyncpublic.aossyncobject[index];
        // Unregistering zeroes an entry, so free entries are skipped; the index printed is still
        // the entry's real place in the array.
        if (!(user.u64OsSyncMode | user.u64Pid | user.u64Tid | user.u64Object | user.u64FlagIndex))
            continue;
        SyncPrint(text, "%02d u64OsSyncMode.......%s\r\n", index, SyncName(kModes, user.u64OsSyncMode));
        SyncPrint(text, "%02d u64Pid..............%llu\r\n", index, identity(user.u64Pid));
        SyncPrint(text, "%02d u64Tid..............%llu\r\n", index, identity(user.u64Tid));
        SyncPrint(text, "%02d u64Object...........%lld\r\n", index, number(user.u64Object));
        SyncPrint(text, "%02d u64FlagIndex........%lld\r\n\r\n", index, number(user.u64FlagIndex));
    }

    text += "OsSyncFlag\r\n" + rule;
    for (int index = 0; index < kSyncFlags; ++index) {
        const OsSyncFlag& flag = group.ossyncpublic.aossyncflag[index];
        if (!(flag.u64OsSyncType | flag.szName[0] | flag.u64ReferenceCount | flag.vi64Condition | flag.vu64Mutex))
            continue;
        SyncPrint(text, "%02d u64OsSyncType.......%s\r\n", index, SyncName(kTypes, flag.u64OsSyncType));
        // The precision bounds the read in case the name has no terminator.
        SyncPrint(text, "%02d szName..............%.511s\r\n", index, flag.szName);
        SyncPrint(text, "%02d u64ReferenceCount...%lld\r\n", index, number(flag.u64ReferenceCount));
        SyncPrint(text, "%02d vi64Condition.......%lld\r\n", index, number(flag.vi64Condition));
        SyncPrint(text, "%02d vi64ManualReset.....%lld\r\n", index, number(flag.vi64ManualReset));
        SyncPrint(text, "%02d vu64Mutex...........%lld\r\n\r\n", index, number(flag.vu64Mutex));
    }

    text += "OsSyncPrivate\r\n" + rule;
    SyncPrintBytes(text, "pthreadmutext..........", group.ossyncprivate.aucMutex);
    SyncPrintBytes(text, "pthreadcondt...........", group.ossyncprivate.aucCond);
}

void COsSyncImpl::DumpShare(const char* text)
{
    const std::string folder = SyncLogFolder() + "/ossync";
    COsFile::Create(folder.c_str());
    char number[16];
    snprintf(number, sizeof number, "%03d", ++s_iSyncDumps);
    // The third dump with the text wait goes to 003_wait.txt; with a null or empty text it goes to
    // 003.txt.
    const std::string path = folder + "/" + number + (text && text[0] ? std::string("_") + text : "") + ".txt";

    std::string content;
    // An object that isn't open still gets its file, with a sentence instead of values. For an
    // unnamed event the path in the heading is empty.
    if (m_record)
        SyncPrintRecord(content, *m_record, m_path.c_str());
    else
        content = "We don't have a pointer to a group object...\r\n";
    if (COsFile::WriteFile(path.c_str(), content.c_str()) != OS_STS_SUCCESS)
        OsLogError("unable to dump ossync.txt file...");
}
