#pragma once
// The records of ZIP archives, their traditional encryption, and what a COsZip holds.

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_coszip.h"

// ---- Records, little-endian ----

constexpr uint32_t kZipUse64 = 0xFFFFFFFF;  // the value stands in the 64-bit record
constexpr uint16_t kZipVersion = 20;
constexpr uint16_t kZipStored = 0;
constexpr uint16_t kZipDeflated = 8;
constexpr uint16_t kZipFlagEncrypted = 1;
constexpr uint16_t kZipFlagStreamed = 8;  // sizes and checksum weren't known when the local header was written
constexpr uint32_t kZipReadOnly = 0x01;
constexpr uint32_t kZipFolder = 0x10;
constexpr uint32_t kZipFile = 0x20;

#pragma pack(push, 1)
struct ZipLocalHeader {
    static constexpr uint32_t kSignature = 0x04034b50;
    uint32_t signature;
    uint16_t version;
    uint16_t flags;
    uint16_t method;
    uint16_t time;
    uint16_t date;
    uint32_t crc;
    uint32_t packedsize;
    uint32_t size;
    uint16_t namelength;
    uint16_t extralength;
};
static_assert(sizeof(ZipLocalHeader) == 30);

struct ZipExtra64 {
    static constexpr uint16_t kTag = 1;
    uint16_t tag;
    uint16_t length;
    uint64_t size;
    uint64_t packedsize;
    uint64_t offset;
    uint32_t disk;
};
static_assert(sizeof(ZipExtra64) == 32);

struct ZipDirectoryHeader {
    static constexpr uint32_t kSignature = 0x02014b50;
    uint32_t signature;
    uint16_t madeby;
    uint16_t version;
    uint16_t flags;
    uint16_t method;
    uint16_t time;
    uint16_t date;
    uint32_t crc;
    uint32_t packedsize;
    uint32_t size;
    uint16_t namelength;
    uint16_t extralength;
    uint16_t commentlength;
    uint16_t disk;
    uint16_t internalattributes;
    uint32_t attributes;
    uint32_t offset;
};
static_assert(sizeof(ZipDirectoryHeader) == 46);

struct ZipEnd64 {
    static constexpr uint32_t kSignature = 0x06064b50;
    uint32_t signature;
    uint64_t length;  // of what follows
    uint16_t madeby;
    uint16_t version;
    uint32_t disk;
    uint32_t directorydisk;
    uint64_t diskentries;
    uint64_t entries;
    uint64_t directorylength;
    uint64_t directoryoffset;
    uint16_t commentlength;  // ours alone; others end before it
};
static_assert(sizeof(ZipEnd64) == 58);

struct ZipLocator64 {
    static constexpr uint32_t kSignature = 0x07064b50;
    uint32_t signature;
    uint32_t disk;
    uint64_t offset;  // of the record above
    uint32_t disks;
};
static_assert(sizeof(ZipLocator64) == 20);

struct ZipEnd {
    static constexpr uint32_t kSignature = 0x06054b50;
    uint32_t signature;
    uint16_t disk;
    uint16_t directorydisk;
    uint16_t diskentries;
    uint16_t entries;
    uint32_t directorylength;
    uint32_t directoryoffset;
    uint16_t commentlength;
};
static_assert(sizeof(ZipEnd) == 22);
#pragma pack(pop)

// ---- Encryption ----

// The stream cipher of the ZIP application note. Each entry starts anew from the password.
class ZipCipher {
public:
    static constexpr size_t kHeader = 12;  // in front of an encrypted entry's data; its last byte tells a wrong password

    explicit ZipCipher(const std::string& password);
    void Encrypt(uint8_t* out, std::span<const uint8_t> data);  // out may be the data
    void Decrypt(std::span<uint8_t> data);

private:
    uint8_t StreamByte() const;
    void Update(uint8_t plain);

    uint32_t m_keys[3] = {0x12345678, 0x23456789, 0x34567890};
};

// ---- The archive ----

// An entry of the archive that is being written.
struct ZipEntry {
    std::string name;
    std::string comment;
    uint64_t offset = 0;  // of the local header
    uint64_t size = 0;
    uint64_t packedsize = 0;
    uint32_t crc = 0;
    uint32_t attributes = 0;
    uint16_t flags = 0;
    uint16_t method = kZipStored;
    uint16_t time = 0;
    uint16_t date = 0;
};

// An entry of an archive's directory.
struct ZipRecord {
    std::string name;
    std::string comment;
    uint64_t offset;
    uint64_t size;
    uint64_t packedsize;
    uint32_t crc;
    uint32_t attributes;
    uint16_t method;
};

// What the records at the end of an archive say.
struct ZipDirectory {
    uint64_t offset = 0;
    uint64_t length = 0;
    uint64_t entries = 0;
    std::string comment;
};

// A folder that was made. What is written into it changes its times, so they are set in the end.
struct ZipFolder {
    std::string path;
    uint16_t time;
    uint16_t date;
    uint32_t attributes;
};

class ZipSource;

class COsZipImpl {
public:
    static constexpr size_t kPiece = 256 << 10;  // of the work on a file: what stays in the processor's cache
    static constexpr size_t kWindow = 32 << 20;  // after so many bytes the progress is told
    static constexpr size_t kMaxComment = 8192;

    COsZipImpl();

    // ---- Writing ----

    EOSSTS CompressStart(const char* archive, const char* password, bool nameentries);
    EOSSTS CompressItem(const OsFileInfo& info, bool deflate, OsFilePackageCallback callback,
                        OsFilePackageProgress* progress, const std::string& password, const char* name,
                        const char* commenttype);
    EOSSTS CompressFinalize(EOSSTS status, const std::string& comment);
    EOSSTS CompressTree(const OsFileInfo& info, bool deflate, OsFilePackageCallback callback,
                        OsFilePackageProgress* progress);

    // ---- Reading ----

    static EOSSTS FindDirectory(const char* archive, COsFile& file, ZipDirectory& directory);
    EOSSTS Decompress(const char* archive, const std::string& password, const char* folder, OsFilePackageCallback callback,
                      OsFilePackageProgress* progress, bool moveup);

    std::string m_archivename;
    std::string m_password;
    std::string m_basepath;  // writing: what entry names leave out; reading: the archive's top folder

private:
    EOSSTS Write(const void* data, size_t length);
    EOSSTS WriteLocalHeader(const ZipEntry& entry);
    EOSSTS WriteData(ZipEntry& entry, ZipSource& source, bool deflate, const std::string& password,
                     OsFilePackageCallback callback, OsFilePackageProgress* progress);
    EOSSTS WriteDirectory(const std::string& comment);
    void AddToDirectory(const ZipEntry& entry);

    EOSSTS DecompressEntry(COsFile& archive, const ZipRecord& record, const std::string& destination,
                           const std::string& password, OsFilePackageCallback callback, OsFilePackageProgress* progress,
                           std::vector<ZipFolder>& folders);
    EOSSTS Extract(COsFile& archive, const ZipRecord& record, const ZipLocalHeader& local, const char* path,
                   const std::string& password, OsFilePackageCallback callback, OsFilePackageProgress* progress);
    EOSSTS ExtractData(COsFile& archive, const ZipRecord& record, const ZipLocalHeader& local, const char* path,
                       const std::string& password, OsFilePackageCallback callback, OsFilePackageProgress* progress);

    COsFile m_archive;
    std::string m_basename;   // stands in front of every entry's name
    std::string m_directory;  // the directory so far, as it will be written
    uint64_t m_entries = 0;
    bool m_full = false;  // an entry was lost because the disk has no room: such an archive isn't kept
    OsPtr<uint8_t> m_input;
    OsPtr<uint8_t> m_output;
};
