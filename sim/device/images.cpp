// Keeps each image as a file in a folder of this process and gives the caller its name. Keep and
// KeepPieces get the name from NewFile and let WriteImage fill the file; Release sets the file
// aside, so that NewFile can rename it for a later image. The folder is made with the first image
// and removed by the destructor. NewFile, Release and ReleaseAll each take m_lock themselves,
// while the writing between them runs without it.
#define OS_UNIT "images"

#include "sim/device/images.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>

#include "os/core/os_guards.h"
#include "os/core/os_habits.h"

namespace {

constexpr char kImagesPrefix[] = "simscan_";

// Memory that looks like files, as long as it holds a few large images.
std::string ImagesRoot()
{
    // This is 1 GiB in bytes. Free space is counted in blocks of f_frsize: 262144 blocks of 4096
    // bytes are just enough, and one fewer sends the images to /tmp.
    constexpr uint64_t kEnough = 1ULL << 30;
    struct statvfs room = {};
    if (statvfs("/dev/shm", &room) == 0 && room.f_bavail * room.f_frsize >= kEnough && access("/dev/shm", W_OK) == 0)
        return "/dev/shm";
    return "/tmp";
}

// Of processes that ended without closing the module.
void RemoveLeftovers(const std::string& root)
{
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(root, error)) {
        const std::string name = entry.path().filename();
        if (!name.starts_with(kImagesPrefix))
            continue;
        // The process id follows the prefix and atoi stops at the next underscore:
        // simscan_1234_AbCdEf gives 1234. Text without a number gives 0, which is left alone
        // because kill takes 0 for a group of processes.
        const pid_t owner = atoi(name.c_str() + sizeof kImagesPrefix - 1);
        // Signal 0 only asks whether the process exists. EPERM would mean that it runs under
        // another user, so ESRCH alone proves that it is gone.
        if (owner > 0 && kill(owner, 0) != 0 && errno == ESRCH)
            std::filesystem::remove_all(entry.path(), error);
    }
}

std::string MakeFolder(const std::string& kind)
{
    const std::string root = ImagesRoot();
    RemoveLeftovers(root);
    std::string folder = root + "/" + kImagesPrefix + std::to_string(getpid()) + "_XXXXXX";
    if (!mkdtemp(folder.data()))
        return "";
    if (kind.empty())
        return folder;
    folder += "/" + kind;
    return mkdir(folder.c_str(), 0700) == 0 ? folder : "";
}

bool WriteImage(const std::string& file, size_t size, size_t from, size_t to, const Images::Pieces& next)
{
    const OsDescriptor descriptor(open(file.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
    while (from < to) {
        const std::span<const uint8_t> piece = next(from);
        if (piece.empty() ||
            pwrite(descriptor.Get(), piece.data(), piece.size(), static_cast<off_t>(from)) != std::ssize(piece))
            break;
        from += piece.size();
    }
    // A reused file may have had another length, which ftruncate corrects. It runs only when the
    // pieces ended exactly at the offset to.
    if (from == to && ftruncate(descriptor.Get(), static_cast<off_t>(size)) == 0)
        return true;
    OsLogError("can't keep an image...<%s>", file.c_str());
    return false;
}

}  // namespace

Images::~Images()
{
    ReleaseAll();
    if (m_folder.empty())
        return;
    // rmdir removes only empty folders, so the files go first, then the folder of the kind, then
    // the one above it, found by cutting the path at its last slash.
    rmdir(m_folder.c_str());
    if (!m_kind.empty())
        rmdir(m_folder.substr(0, m_folder.rfind('/')).c_str());
}

// One of the same page if there is any.
Images::Returned Images::TakeReturned(uint64_t page)
{
    if (m_returned.empty())
        return {};
    auto found = std::find_if(m_returned.begin(), m_returned.end(), [=](const Returned& one) { return one.page == page; });
    if (found == m_returned.end())
        found = m_returned.begin();
    const Returned returned = *found;
    m_returned.erase(found);
    return returned;
}

// A returned file takes the new name, if there is one.
std::string Images::NewFile(uint64_t page, bool& samepage)
{
    const std::lock_guard lock(m_lock);
    if (m_folder.empty())
        m_folder = MakeFolder(m_kind);
    const std::string file = m_folder + "/image" + std::to_string(++m_counter);
    const Returned returned = TakeReturned(page);
    const bool reused = !returned.file.empty() && rename(returned.file.c_str(), file.c_str()) == 0;
    // Page 0 means none, so two images with it don't count as the same page. Only a file that was
    // really renamed still holds the old bytes, and Keep relies on them when it writes just the
    // changed range.
    samepage = reused && page && returned.page == page;
    m_files[file] = page;
    return file;
}

std::string Images::Keep(const std::vector<uint8_t>& data, uint64_t page, size_t from, size_t to)
{
    bool samepage;
    const std::string file = NewFile(page, samepage);
    if (!samepage) {
        from = 0;
        to = data.size();
    }
    if (WriteImage(file, data.size(), from, to, [&](size_t at) { return std::span(data).subspan(at, to - at); }))
        return file;
    Release(file);
    return "";
}

std::string Images::KeepPieces(size_t size, const Pieces& next)
{
    bool samepage;
    const std::string file = NewFile(0, samepage);
    if (WriteImage(file, size, 0, size, next))
        return file;
    Release(file);
    return "";
}

bool Images::Release(const std::string& file)
{
    constexpr size_t kSpare = 8;
    const std::lock_guard lock(m_lock);
    const auto found = m_files.find(file);
    if (found == m_files.end())
        return false;
    const std::string returned = file + ".returned";
    // Eight files at most wait to be used again; a ninth is deleted. The rename keeps the bytes
    // for TakeReturned.
    if (m_returned.size() < kSpare && rename(file.c_str(), returned.c_str()) == 0)
        m_returned.push_back({returned, found->second});
    else
        unlink(file.c_str());
    m_files.erase(found);
    return true;
}

void Images::ReleaseAll()
{
    const std::lock_guard lock(m_lock);
    for (const auto& [file, page] : m_files)
        unlink(file.c_str());
    for (const Returned& returned : m_returned)
        unlink(returned.file.c_str());
    m_files.clear();
    m_returned.clear();
}
