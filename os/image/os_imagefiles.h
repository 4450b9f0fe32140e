#pragma once
// The two ends of every image writer: a window on a mapped file, and the file that is being written.

#include <cstddef>
#include <cstdint>
#include <utility>

#include "os/core/os_def.h"
#include "os/files/os_cosfile.h"

// A window on a file that is mapped into memory, released on every way out. A window never reaches behind the file's
// end: such a move answers null and leaves all as it was.
class OsImageView {
public:
    OsImageView() = default;
    OsImageView(OsImageView&& other) noexcept
        : m_data(std::exchange(other.m_data, nullptr)), m_length(std::exchange(other.m_length, 0))
    {
    }
    OsImageView& operator=(OsImageView&& other) noexcept
    {
        std::swap(m_data, other.m_data);
        std::swap(m_length, other.m_length);
        return *this;
    }
    ~OsImageView() { Release(); }

    // An existing file, for reading only unless writable.
    bool Open(const char* name, uint64_t view, bool writable = false);
    // A new file of that length. A temporary one goes with the view; another one that isn't kept is cut to its length.
    bool Create(const char* name, uint64_t length, uint64_t view, bool temporary, bool kept);
    void Release();

    uint8_t* Move(uint64_t offset, uint64_t length);
    // As Move, for data that is read as a whole: fetches all pages at once, which halves the time.
    const uint8_t* Read(uint64_t offset, uint64_t length);
    // The first bytes of the file, at most that many. The count is what there really is.
    const uint8_t* Begin(uint64_t most, uint64_t& count);
    bool Cut(uint64_t length, uint64_t view);  // ends the file there

    explicit operator bool() const { return m_data != nullptr; }
    uint8_t* Data() const { return m_data; }
    uint64_t Length() const { return m_length; }  // of the file

private:
    bool Take(void* data);

    uint8_t* m_data = nullptr;
    uint64_t m_length = 0;
};

struct OsImageTarget {
    bool temporary = false;
    bool keepmapped = false;
    bool direct = false;  // a plain file, neither temporary nor kept
};

// The file that is being written, from its first byte on. The bytes go through a descriptor also when the file is
// mapped: touching the fresh pages of a mapping takes four times as long, and on a full disk it would end the process.
// What fails is logged.
class OsImageOutput {
public:
    // A mapped file has that length from the beginning.
    EOSSTS Create(const char* name, uint64_t length, const OsImageTarget& target);
    // An existing file, to be written from the offset on.
    EOSSTS Continue(const char* name, uint64_t offset);

    EOSSTS Write(const void* data, size_t length);
    // Copies from the data in windows of the chunk size.
    // tracer: the writer in whose name each piece stands in a detailed log.
    EOSSTS Copy(OsImageView& data, uint64_t offset, uint64_t length, uint32_t chunk, const char* tracer = nullptr);

    // Ends a plain file behind what was written, or any file at the given length.
    EOSSTS Close(int64_t length = -1);
    OsImageView& View() { return m_view; }

private:
    void TraceCopy(const char* writer, uint64_t from, size_t piece, bool moved);

    OsImageView m_view;  // empty for a plain file
    COsFile m_file;
};

// Whether both names lead to one existing file.
bool OsImageIsSameFile(const char* first, const char* second);
