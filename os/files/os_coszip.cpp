#define OS_UNIT "os_coszip"

#include "os/files/os_coszip.h"

#include <array>
#include <cstring>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_coszipimpl.h"

namespace {

char s_szZipComment[COsZipImpl::kMaxComment + 1];

// The installation's settings that hold the passwords.
struct ZipPasswordKind {
    const char* kind;
    const char* setting;
};
constexpr ZipPasswordKind kZipPasswordKinds[] = {
    {"service", "ServicePassword"},
    {"trace", "TracePassword"},
};

constexpr std::array<uint32_t, 256> kZipKeyTable = [] {
    std::array<uint32_t, 256> table{};
    for (uint32_t byte = 0; byte < 256; ++byte) {
        uint32_t value = byte;
        for (int bit = 0; bit < 8; ++bit)
            value = value >> 1 ^ (value & 1 ? 0xEDB88320 : 0);
        table[byte] = value;
    }
    return table;
}();

constexpr uint32_t ZipUpdateKey(uint32_t key, uint8_t byte)
{
    return key >> 8 ^ kZipKeyTable[(key ^ byte) & 0xFF];
}

std::string ZipText(const char* text)
{
    return text ? text : "";
}

}  // namespace

// ---- Encryption ----

ZipCipher::ZipCipher(const std::string& password)
{
    for (const char c : password)
        Update(static_cast<uint8_t>(c));
}

inline uint8_t ZipCipher::StreamByte() const
{
    const uint32_t key = (m_keys[2] | 2) & 0xFFFF;
    return static_cast<uint8_t>(key * (key ^ 1) >> 8);
}

inline void ZipCipher::Update(uint8_t plain)
{
    m_keys[0] = ZipUpdateKey(m_keys[0], plain);
    m_keys[1] = (m_keys[1] + (m_keys[0] & 0xFF)) * 134775813 + 1;
    m_keys[2] = ZipUpdateKey(m_keys[2], static_cast<uint8_t>(m_keys[1] >> 24));
}

void ZipCipher::Encrypt(uint8_t* out, std::span<const uint8_t> data)
{
    for (const uint8_t plain : data) {
        *out++ = plain ^ StreamByte();
        Update(plain);
    }
}

void ZipCipher::Decrypt(std::span<uint8_t> data)
{
    for (uint8_t& byte : data) {
        byte ^= StreamByte();
        Update(byte);
    }
}

// ---- The public class ----

COsZipImpl::COsZipImpl() : m_input(OsAlloc(kPiece)), m_output(OsAlloc(kPiece))
{
    if (!m_input || !m_output)
        OsLogError("OsMemAlloc failed...");
}

COsZip::COsZip() : m_poszipimpl(OsNew<COsZipImpl>()) {}

COsZip::~COsZip()
{
    const OsCancelOff whole;
    OsDelete(m_poszipimpl);
}

EOSSTS COsZip::CompressStart(const char* archive, const char* password, bool nameentries, bool commentrequest)
{
    OS_FORWARD(m_poszipimpl, OS_STS_FAIL);
    if (!archive || !*archive) {
        OsLogError("bad argument...");
        return OS_STS_BADARG;
    }
    return m_poszipimpl->CompressStart(archive, password, nameentries);
}

EOSSTS COsZip::CompressItem(OsFileInfo* info, bool deflate, OsFilePackageCallback callback, OsFilePackageProgress* progress,
                            void** view, const char* password, const char* name, const char* commenttype)
{
    OS_FORWARD(m_poszipimpl, OS_STS_FAIL);
    if (!info) {
        OsLogError("bad argument...");
        return OS_STS_BADARG;
    }
    return m_poszipimpl->CompressItem(*info, deflate, progress ? callback : nullptr, progress,
                                      password ? password : m_poszipimpl->m_password, name, commenttype);
}

EOSSTS COsZip::CompressFinalize(EOSSTS status, const char* comment)
{
    OS_FORWARD(m_poszipimpl, OS_STS_FAIL);
    return m_poszipimpl->CompressFinalize(status, comment ? comment : s_szZipComment);
}

EOSSTS COsZip::Compress(const char* archive, const char* password, const char* comment, const char* source, bool deflate,
                        OsFilePackageCallback callback, OsFilePackageProgress* progress)
{
    OS_FORWARD(m_poszipimpl, OS_STS_FAIL);
    OsFileInfo info;
    if (const EOSSTS known = COsFile::GetFileInfo(source, &info)) {
        OsLogError("OsFileGetFileInfo failed...%d <%s>", known, ZipText(source).c_str());
        return known;
    }
    if (const EOSSTS started = CompressStart(archive, password, false, false)) {
        OsLogError("CompressStart failed...%d", started);
        return started;
    }
    m_poszipimpl->m_basepath = std::string(info.szPath, strrchr(info.szPath, '/'));
    const EOSSTS status = m_poszipimpl->CompressTree(info, deflate, progress ? callback : nullptr, progress);
    if (status != OS_STS_SUCCESS)
        OsLogError("Compress failed...%d", status);
    const EOSSTS finalized = CompressFinalize(status, comment);
    return status != OS_STS_SUCCESS ? status : finalized;
}

EOSSTS COsZip::Decompress(const char* archive, const char* password, const char* folder, OsFilePackageCallback callback,
                          OsFilePackageProgress* progress, bool moveup)
{
    OS_FORWARD(m_poszipimpl, OS_STS_FAIL);
    if (!archive || !folder) {
        OsLogError("bad argument...");
        return OS_STS_BADARG;
    }
    return m_poszipimpl->Decompress(archive, ZipText(password), folder, progress ? callback : nullptr, progress, moveup);
}

EOSSTS COsZip::GetComment(const char* archive, char** comment)
{
    OS_FORWARD(m_poszipimpl, OS_STS_FAIL);
    if (!comment) {
        OsLogError("bad buffer for comment...");
        return OS_STS_BADARG;
    }
    *comment = nullptr;
    if (!archive) {
        OsLogError("bad argument...");
        return OS_STS_BADARG;
    }
    COsFile file;
    ZipDirectory directory;
    if (const EOSSTS found = COsZipImpl::FindDirectory(archive, file, directory))
        return found;
    *comment = static_cast<char*>(OsAlloc(directory.comment.size() + 1));
    if (!*comment) {
        OsLogError("OsMemAlloc failed...<%s>", archive);
        return OS_STS_FAIL;
    }
    memcpy(*comment, directory.comment.data(), directory.comment.size());
    return OS_STS_SUCCESS;
}

void COsZip::SetComment(const char* comment)
{
    snprintf(s_szZipComment, sizeof(s_szZipComment), "%s", comment ? comment : "");
}

const char* COsZip::GetPassword(const char* kind, const char* brand, const char* stored)
{
    if (stored && *stored)
        return stored;
    for (const ZipPasswordKind& known : kZipPasswordKinds) {
        if (!kind || strcmp(known.kind, kind) != 0)
            continue;
        // Another company's archives may have a password of their own.
        const std::string branded = std::string(known.setting) + "." + ZipText(brand);
        return COsCfg::SysConstGetValue(branded.c_str(), COsCfg::SysConstGetValue(known.setting));
    }
    OsLogError("Unknown kind of password...<%s>", ZipText(kind).c_str());
    return "";
}

char* COsZip::MakePassword(const char* text1, const char* text2, const char* text3)
{
    return nullptr;
}

void COsZip::GetBasePath(char* path, size_t size)
{
    OS_FORWARD(m_poszipimpl, );
    COsString::SStrCpy(path, size, m_poszipimpl->m_basepath.c_str());
}

void COsZip::GetZipFilename(char* name, size_t size)
{
    OS_FORWARD(m_poszipimpl, );
    COsString::SStrCpy(name, size, m_poszipimpl->m_archivename.c_str());
}
