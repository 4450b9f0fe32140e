#define OS_UNIT "pg_cpackage"

#include "os/files/pg_cpackage.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <string>

#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/files/pg_cpackagetable.h"

PgTable s_apgfileheader;

namespace {

// The stream of one destination's files that GetPacket hands out.
struct PgStream {
    bool running;
    bool locate;  // the next file must be found first
    int file;     // from 0
    uint32_t readthisfile;
    uint64_t totalread;
    uint64_t total;
};
PgStream s_stream;

// Models whose files carry a version inside.
constexpr uint32_t kPgVersionedModels[][2] = {{0, 0}, {200, 299}, {600, 899}, {1800, 1899}};
constexpr size_t kPgContentsVersionOffset = 70;

bool PgHasContentsVersion(uint32_t model)
{
    return std::any_of(std::begin(kPgVersionedModels), std::end(kPgVersionedModels),
                       [model](const uint32_t(&range)[2]) { return model >= range[0] && model <= range[1]; });
}

// The name in the folder of the package.
std::string PgBeside(const char* package, const std::string& name)
{
    const char* const slash = strrchr(package, '/');
    return slash ? std::string(package, slash + 1) + name : name;
}

bool PgReadAll(COsFile& file, void* buffer, size_t length)
{
    size_t count = 0;
    return file.Read(buffer, length, &count) == OS_STS_SUCCESS && count == length;
}

}  // namespace

CPackage::CPackage() : m_openfile(OsNew<COsFile>()), m_datafile(OsNew<COsFile>()), m_streamfile(OsNew<COsFile>())
{
    s_apgfileheader = {};
}

CPackage::~CPackage()
{
    const OsCancelOff whole;
    Close();
    OsDelete(m_openfile);
    OsDelete(m_datafile);
    OsDelete(m_streamfile);
}

EPGSTS CPackage::Fail(const char* operation, const char* format, ...)
{
    va_list values;
    va_start(values, format);
    vsnprintf(m_message, sizeof(m_message), format, values);
    va_end(values);
    OsLogError("CPackage::%s(): %s", operation, m_message);
    return PG_STS_FAIL;
}

EPGSTS CPackage::Close()
{
    Cleanup();
    m_message[0] = '\0';
    return PG_STS_SUCCESS;
}

void CPackage::Cleanup()
{
    EndStream();
    m_table = nullptr;
    s_apgfileheader = {};
    m_file = 0;
    m_files = 0;
    m_path[0] = '\0';
}

EPGSTS CPackage::OpenPackage(const char* path)
{
    if (!path || !*path) {
        Fail("OpenPackage", "Invalid Parameter");
        Cleanup();
        return PG_STS_FAIL;
    }
    Cleanup();
    COsString::SStrCpy(m_path, sizeof(m_path), path);
    const EPGSTS status = ReadTable();
    m_openfile->Close();
    if (status != PG_STS_SUCCESS) {
        Cleanup();
        return status;
    }
    return FileFirst();
}

EPGSTS CPackage::ReadTable()
{
    constexpr char kOperation[] = "OpenPackage";
    if (m_openfile->Open(m_path, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READWRITE) != OS_STS_SUCCESS)
        return Fail(kOperation, "Unable to open file: %s", m_path);
    uint8_t version = 0;
    if (!PgReadAll(*m_openfile, &version, sizeof(version)))
        return PG_STS_FAIL;
    if (version != kPgVersion)
        return Fail(kOperation, "Unknown version %d: %s", version, m_path);
    m_table = &s_apgfileheader;
    if (!PgReadAll(*m_openfile, m_table, sizeof(*m_table)))
        return Fail(kOperation, "Unable to read file: %s", m_path);
    uint64_t expected = kPgFirstData;
    while (m_files < kPgMaxFiles && m_table->files[m_files].name[0])
        expected += m_table->files[m_files++].size;
    uint64_t size = 0;
    if (m_openfile->Size64(&size) != OS_STS_SUCCESS || size != expected)
        return Fail(kOperation, "Corrupt package (data missing): %s", m_path);
    return PG_STS_SUCCESS;
}

// ---- Files and fields ----

EPGSTS CPackage::FileFirst()
{
    m_file = 1;
    return PG_STS_SUCCESS;
}

EPGSTS CPackage::FileNext()
{
    if (m_file < m_files) {
        ++m_file;
        return PG_STS_SUCCESS;
    }
    COsString::SStrCpy(m_message, sizeof(m_message), "No more Files");
    OsLogDebug("CPackage::FileNext(): %s", m_message);
    return PG_STS_FAIL;
}

EPGSTS CPackage::Get(EPGFIELD field, void* destination, size_t length)
{
    constexpr char kOperation[] = "Get";
    if (!destination)
        return PG_STS_FAIL;
    const auto copy = [&](const void* data, size_t size) {
        const size_t count = std::min(size, length);
        memcpy(destination, data, count);
        memset(static_cast<char*>(destination) + count, 0, length - count);
        return PG_STS_SUCCESS;
    };
    const auto number = [&](uint32_t value) {
        const std::string text = std::to_string(value);
        return copy(text.c_str(), text.size() + 1);
    };
    if (field == PG_FIELD_MESSAGE)
        return copy(m_message, sizeof(m_message));
    if (field < PG_FIELD_DATA || field > PG_FIELD_PACKAGEVERSION)
        return Fail(kOperation, "Unrecognized field: %d", field);
    if (!m_table || m_file < 1)
        return Fail(kOperation, "No package is open");

    const PgPackageRecord& package = m_table->package;
    const PgFileRecord& file = m_table->files[m_file - 1];
    switch (field) {
    case PG_FIELD_CONTENTSVERSION: return copy(file.contentsversion, sizeof(file.contentsversion));
    case PG_FIELD_DESCRIPTION: return copy(file.description, sizeof(file.description));
    case PG_FIELD_DESTINATION: return number(file.destination);
    case PG_FIELD_NAME: return copy(file.name, sizeof(file.name));
    case PG_FIELD_SIZE: return number(file.size);
    case PG_FIELD_TYPE: return number(file.type);
    case PG_FIELD_VERSION: return copy(file.version, sizeof(file.version));
    case PG_FIELD_PACKAGEMODEL: return number(package.model);
    case PG_FIELD_PACKAGEDESCRIPTION: return copy(package.description, sizeof(package.description));
    case PG_FIELD_PACKAGETYPE: return number(package.type);
    case PG_FIELD_PACKAGEVERSION: return copy(package.version, sizeof(package.version));
    default: break;
    }

    EPGSTS status = PG_STS_SUCCESS;
    if (m_datafile->Open(m_path, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READWRITE) != OS_STS_SUCCESS)
        status = Fail(kOperation, "Unable to open file: %s", m_path);
    else if (m_datafile->SetFilePointer64(OS_FILEPOINTER_BEGIN, file.offset) != OS_STS_SUCCESS)
        status = Fail(kOperation, "Unable to set file pointer: %s", m_path);
    else if (!PgReadAll(*m_datafile, destination, length))
        status = Fail(kOperation, "Unable to read file: %s", m_path);
    m_datafile->Close();
    return status;
}

EPGSTS CPackage::Set(EPGFIELD field, const char* text)
{
    OsLogDebug("CPackage::Set...%d %s", field, text ? text : "");
    return PG_STS_FAIL;
}

// ---- Unpack and pack ----

EPGSTS CPackage::Unpack()
{
    constexpr char kOperation[] = "Unpack";
    COsFile package;
    if (package.Open(m_path, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READWRITE) != OS_STS_SUCCESS)
        return Fail(kOperation, "Unable to open file: %s", m_path);
    if (package.SetFilePointer64(OS_FILEPOINTER_BEGIN, kPgFirstData) != OS_STS_SUCCESS)
        return Fail(kOperation, "Unable to set file pointer: %s@%ld", m_path, static_cast<long>(sizeof(PgTable)));
    for (int i = 0; i < m_files; ++i) {
        const PgFileRecord& record = m_table->files[i];
        // The name of a file in the package's folder, and of nothing else.
        const std::string name = PgText(record.name);
        const std::string path = PgBeside(m_path, name);
        COsFile file;
        if (name == "." || name == ".." || name.find_first_of("/\\") != std::string::npos ||
            file.Open(path.c_str(), OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_EXCLUSIVE) != OS_STS_SUCCESS)
            return Fail(kOperation, "Unable to open file: %s", path.c_str());
        const OsPtr<char> data(OsAlloc(record.size + size_t{1}));
        if (!data)
            return Fail(kOperation, "Unable to allocate enough memory");
        if (!PgReadAll(package, data.get(), record.size))
            return Fail(kOperation, "Unable to read file: %s", m_path);
        if (file.Write(data.get(), record.size, nullptr) != OS_STS_SUCCESS)
            return Fail(kOperation, "Unable to write to file: %s", path.c_str());
    }
    return PG_STS_SUCCESS;
}

EPGSTS CPackage::Pack()
{
    if (!m_table)
        return Fail("Pack", "No package is open");
    COsFile package;
    COsFile::Delete(m_path, OS_FILETYPE_FILE);
    if (package.Open(m_path, OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_EXCLUSIVE) != OS_STS_SUCCESS)
        return Fail("Pack", "Unable to open file: %s", m_path);
    const EPGSTS status = WriteFiles(package);
    package.Close();
    if (status != PG_STS_SUCCESS)
        COsFile::Delete(m_path, OS_FILETYPE_FILE);
    return status;
}

EPGSTS CPackage::WriteFiles(COsFile& package)
{
    constexpr char kOperation[] = "Pack";
    uint64_t offset = kPgFirstData;
    if (package.SetFilePointer64(OS_FILEPOINTER_BEGIN, kPgFirstData) != OS_STS_SUCCESS)
        return Fail(kOperation, "Unable to write to file: %s", m_path);
    for (int i = 0; i < m_files; ++i) {
        PgFileRecord& record = m_table->files[i];
        const std::string path = PgBeside(m_path, PgText(record.name));
        char* text = nullptr;
        size_t size = 0;
        if (COsFile::ReadFile(path.c_str(), &text, false, 0, &size) != OS_STS_SUCCESS)
            return Fail(kOperation, "Unable to open file: %s", path.c_str());
        const OsPtr<char> data(text);
        if (offset + size > UINT32_MAX || package.Write(text, size, nullptr) != OS_STS_SUCCESS)
            return Fail(kOperation, "Unable to write to file: %s", m_path);
        record.offset = static_cast<uint32_t>(offset);
        record.size = static_cast<uint32_t>(size);
        offset += size;
        if (PgHasContentsVersion(m_table->package.model) && size > kPgContentsVersionOffset)
            memcpy(record.contentsversion, text + kPgContentsVersionOffset,
                   std::min(size - kPgContentsVersionOffset, sizeof(record.contentsversion)));
    }
    // The table comes last, when it is complete.
    if (package.SetFilePointer64(OS_FILEPOINTER_BEGIN, 0) != OS_STS_SUCCESS ||
        package.Write(&kPgVersion, sizeof(kPgVersion), nullptr) != OS_STS_SUCCESS ||
        package.Write(m_table, sizeof(*m_table), nullptr) != OS_STS_SUCCESS)
        return Fail(kOperation, "Unable to write to file: %s", m_path);
    return PG_STS_SUCCESS;
}

// ---- The stream ----

void CPackage::EndStream()
{
    m_streamfile->Close();
    s_stream = {};
}

EPGSTS CPackage::GetPacket(void* buffer, size_t length, size_t* read, int* percent, bool* endoffile,
                           EPGDESTINATION destination)
{
    const auto fail = [&](const char* reason) {
        EndStream();
        return Fail("GetPacket", reason, m_path);
    };
    if (length == 0) {
        OsLogDebug("CPackage::GetPacket(): cancel request...");
        EndStream();
        return PG_STS_SUCCESS;
    }
    if (!buffer || !read || !percent || !endoffile || !m_table)
        return fail("Invalid parameters");
    *read = 0;
    if (!s_stream.running) {
        if (m_streamfile->Open(m_path, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READWRITE) != OS_STS_SUCCESS)
            return fail("Unable to open file: %s");
        s_stream = {true, true, -1, 0, 0, 0};
        for (int i = 0; i < m_files; ++i)
            if (m_table->files[i].destination == static_cast<uint32_t>(destination))
                s_stream.total += m_table->files[i].size;
        *percent = 0;
    }
    if (s_stream.locate) {
        do
            ++s_stream.file;
        while (s_stream.file < m_files && m_table->files[s_stream.file].destination != static_cast<uint32_t>(destination));
        if (s_stream.file >= m_files) {
            *percent = 100;
            EndStream();
            return PG_STS_SUCCESS;
        }
        if (m_streamfile->SetFilePointer64(OS_FILEPOINTER_BEGIN, m_table->files[s_stream.file].offset) != OS_STS_SUCCESS)
            return fail("Unable to set file pointer: %s");
        s_stream.locate = false;
        s_stream.readthisfile = 0;
        *endoffile = false;
    }

    const PgFileRecord& file = m_table->files[s_stream.file];
    const size_t wanted = std::min<size_t>(length, file.size - s_stream.readthisfile);
    if (!PgReadAll(*m_streamfile, buffer, wanted))
        return fail("Unable to read file: %s");
    *read = wanted;
    s_stream.readthisfile += static_cast<uint32_t>(wanted);
    s_stream.totalread += wanted;
    *percent = s_stream.total ? static_cast<int>(s_stream.totalread * 100 / s_stream.total) : 100;
    if (s_stream.readthisfile == file.size) {
        *endoffile = true;
        s_stream.locate = true;
    }
    if (*percent > 99)
        EndStream();
    return PG_STS_SUCCESS;
}

void CPackage::BaseNameFromDir(const char* folder, char* name)
{
    constexpr size_t kNameSize = 512;
    std::string path = folder ? folder : "";
    if (path.ends_with('\\'))
        path.pop_back();
    name[0] = '\0';
    COsString::SStrCpy(name, kNameSize, path.substr(path.rfind('\\') + 1).c_str());
}
