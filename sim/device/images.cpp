#define OS_UNIT "images"

#include "sim/device/images.h"

#include <unistd.h>

#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"

std::string Images::Keep(const std::vector<uint8_t>& data)
{
    char folder[512] = "/tmp";
    COsFile::GetTempDir(folder, sizeof folder);
    std::string file = std::string(folder) + "/scan" + std::to_string(getpid()) + "_";
    {
        const std::lock_guard lock(m_lock);
        file += std::to_string(++m_counter) + ".img";
        m_files.insert(file);
    }
    if (COsFile::WriteFile(file.c_str(), data.data(), false, false, -1, data.size()) == OS_STS_SUCCESS)
        return file;
    OsLogError("can't keep an image...<%s>", file.c_str());
    Release(file);
    return "";
}

bool Images::Release(const std::string& file)
{
    const std::lock_guard lock(m_lock);
    if (!m_files.erase(file))
        return false;
    unlink(file.c_str());
    return true;
}

void Images::ReleaseAll()
{
    const std::lock_guard lock(m_lock);
    for (const std::string& file : m_files)
        unlink(file.c_str());
    m_files.clear();
}
