// Gives image writers a movable window on a mapped file and a descriptor that writes the output in
// sequence. In a copy, the view of the input is moved from piece to piece, and each piece goes out
// through the descriptor at its current position. A mapped output is thus open twice, once as a
// view and once as a file, while a direct one has the descriptor alone. Create or Continue has to
// come before Write and Copy, and Close settles where the file ends.
#define OS_UNIT "os_cosimage"

#include "os/image/os_imagefiles.h"

#include <sys/mman.h>

#include <algorithm>
#include <filesystem>

#include "os/core/os_habits.h"

#ifndef MADV_POPULATE_READ
#define MADV_POPULATE_READ 22  // older headers lack it; older kernels refuse it, and nothing is lost
#endif

// ---- OsImageView ----

bool OsImageView::Take(void* data)
{
    m_data = static_cast<uint8_t*>(data);
    // The length is that of the whole file, not of the window. If the settings can't be had, it
    // stays 0 after the caller's Release, and Move then refuses each window although the view
    // counts as open.
    OsMemSettings settings;
    if (data && g_posmem->GetSettings(static_cast<const void*>(data), &settings, true) == OS_STS_SUCCESS)
        m_length = settings.size;
    return data != nullptr;
}

bool OsImageView::Open(const char* name, uint64_t view, bool writable)
{
    Release();
    return g_posmem &&
           Take(g_posmem->SharedAlloc(OS_SHAREDALLOC_OPEN, name, 0, 0, static_cast<int64_t>(view), OS_SHAREDLOCK_NONE,
                                      writable ? 0 : OS_SHAREDFLAG_READONLY, OS_UNIT, __LINE__));
}

bool OsImageView::Create(const char* name, uint64_t length, uint64_t view, bool temporary, bool kept)
{
    Release();
    return g_posmem && Take(g_posmem->SharedAlloc(temporary ? OS_SHAREDALLOC_TEMPORARY : OS_SHAREDALLOC_CREATE, name, length,
                                                  0, static_cast<int64_t>(view), OS_SHAREDLOCK_NONE,
                                                  kept ? 0 : OS_SHAREDFLAG_CUTONFREE, OS_UNIT, __LINE__));
}

void OsImageView::Release()
{
    // The pointer is cleared along with the free, so a second Release, such as the destructor's,
    // doesn't free the same block again.
    OsFree(std::exchange(m_data, nullptr));
    m_length = 0;
}

uint8_t* OsImageView::Move(uint64_t offset, uint64_t length)
{
    // Subtracting instead of adding offset and length keeps huge values from wrapping round. With
    // a file of 1000 bytes, offset 900 and length 200, 200 is more than the 100 left, so the
    // answer is null and the old window stays.
    if (!m_data || !length || offset > m_length || length > m_length - offset)
        return nullptr;
    // A view that can't be mapped is gone, with its file closed.
    m_data = static_cast<uint8_t*>(g_posmem->SharedRemap(m_data, offset, length, OS_UNIT, __LINE__, true));
    return m_data;
}

const uint8_t* OsImageView::Read(uint64_t offset, uint64_t length)
{
    uint8_t* const data = Move(offset, length);
    if (data) {
        // The window may begin inside a page, but madvise wants a page's start. With pages of 4096
        // bytes and data 512 bytes into one, the call begins 512 bytes earlier and covers 512
        // more. Its result is ignored because it only speeds up the reading.
        const size_t before = reinterpret_cast<uintptr_t>(data) % COsMem::GetPageSize();
        madvise(data - before, before + length, MADV_POPULATE_READ);
    }
    return data;
}

const uint8_t* OsImageView::Begin(uint64_t most, uint64_t& count)
{
    // An empty file gives a count of 0, which Move answers with null.
    count = std::min(most, m_length);
    return Move(0, count);
}

bool OsImageView::Cut(uint64_t length, uint64_t view)
{
    if (!m_data || !length || length > m_length)
        return false;
    // The remap gets the new file length as its last argument, and the window shrinks with it: a
    // view of 2048 on a file cut to 500 maps 500 bytes.
    m_data = static_cast<uint8_t*>(
        g_posmem->SharedRemap(m_data, 0, std::min(view, length), OS_UNIT, __LINE__, true, static_cast<int64_t>(length)));
    m_length = length;
    return m_data != nullptr;
}

// ---- OsImageOutput ----

EOSSTS OsImageOutput::Create(const char* name, uint64_t length, const OsImageTarget& target)
{
    constexpr uint64_t kView = 2048;
    // The length isn't used for a direct file. One that exists is opened as it is, so its old tail
    // remains until Close ends the file.
    if (target.direct) {
        if (m_file.Open(name, OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE) == OS_STS_SUCCESS)
            return OS_STS_SUCCESS;
        OsLogSerious("Open failed...<%s>", name);
        return OS_STS_FAIL;
    }
    if (m_view.Create(name, length, kView, target.temporary, target.keepmapped) && Continue(name, 0) == OS_STS_SUCCESS)
        return OS_STS_SUCCESS;
    OsLogSerious("OsMemSharedAlloc failed...");
    return OS_STS_FAIL;
}

EOSSTS OsImageOutput::Continue(const char* name, uint64_t offset)
{
    if (m_file.Open(name, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    return m_file.SetFilePointer64(OS_FILEPOINTER_BEGIN, static_cast<int64_t>(offset));
}

EOSSTS OsImageOutput::Write(const void* data, size_t length)
{
    return m_file.Write(data, length, nullptr);
}

void OsImageOutput::TraceCopy(const char* writer, uint64_t from, size_t piece, bool moved)
{
    uint64_t to = 0;
    if (!OsLogIsDebug() || m_file.GetFilePointer64(&to) != OS_STS_SUCCESS)
        return;
    const int length = static_cast<int>(piece);
    if (moved) {
        OsLogDebug("%s - OsMemSharedRemap input %d %d", writer, static_cast<int>(from), length);
        OsLogDebug("%s - OsMemSharedRemap output %d %d", writer, static_cast<int>(to), length);
    }
    OsLogDebug("%s - input  %d %d", writer, static_cast<int>(from), length);
    OsLogDebug("%s - output %d %d", writer, static_cast<int>(to), length);
}

EOSSTS OsImageOutput::Copy(OsImageView& data, uint64_t offset, uint64_t length, uint32_t chunk, const char* tracer)
{
    // The last piece is what is left: 2500 bytes in chunks of 1024 go as 1024, 1024 and 452. The
    // chunk must not be 0, since it is what moves the loop on. A length of 0 succeeds without
    // touching the data.
    for (uint64_t done = 0; done < length; done += chunk) {
        const size_t piece = std::min<uint64_t>(chunk, length - done);
        if (tracer)
            TraceCopy(tracer, offset + done, piece, /*moved=*/done != 0);
        const uint8_t* const window = data.Read(offset + done, piece);
        if (!window) {
            OsLogSerious("OsMemSharedRemap failed...");
            return OS_STS_FAIL;
        }
        if (const EOSSTS written = Write(window, piece); written != OS_STS_SUCCESS) {
            OsLogSerious("Write image failed...");
            return written;
        }
    }
    return OS_STS_SUCCESS;
}

EOSSTS OsImageOutput::Close(int64_t length)
{
    EOSSTS status = OS_STS_SUCCESS;
    if (length >= 0)
        status = m_file.SetFilePointer64(OS_FILEPOINTER_BEGIN, length);
    // Without a length, a plain file ends at the current position, while a mapped one keeps the
    // length it was created with. If the seek failed, nothing is cut, but the descriptor is closed
    // all the same.
    if (status == OS_STS_SUCCESS && (length >= 0 || !m_view))
        status = m_file.SetEndOfFile();
    m_file.Close();
    return status;
}

bool OsImageIsSameFile(const char* first, const char* second)
{
    // The error code keeps equivalent from throwing. A name that can't be looked up counts as a
    // different file.
    std::error_code error;
    return std::filesystem::equivalent(first, second, error) && !error;
}
