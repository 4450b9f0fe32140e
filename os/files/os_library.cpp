/*
 * Loads a library with dlopen and fills the function pointers that a derived class entered into
 * the table. Open closes what was open before, and Close empties the pointers before it unloads
 * the code behind them.
 */
#include "os/files/os_library.h"

#include <dlfcn.h>

#include <cstring>
#include <utility>

#include "os/config/os_coscfg.h"
#include "os/core/os_guards.h"

std::string OsLibrary::InSystemFolder(const std::string& name)
{
    char folder[512] = "";
    COsCfg::GetPath(folder, sizeof folder, OS_PATH_READABLE_FOLDER_USRLIB);
    return folder + ("/" + name);
}

bool OsLibrary::IsLoaded(const std::string& file)
{
    // RTLD_NOLOAD finds the library only if it is already loaded; the temporary object gives its
    // reference back at once.
    return OsLibrary().Open(file, RTLD_NOLOAD);
}

bool OsLibrary::Open(const std::string& file, int flags)
{
    const OsCancelOff whole;
    Close();
    // The loader would take the empty name for the program itself.
    m_handle = file.empty() ? nullptr : dlopen(file.c_str(), RTLD_LAZY | flags);
    if (!m_handle) {
        const char* const reason = dlerror();
        m_error = reason ? reason : "";
        return false;
    }
    for (const Entry& entry : m_entries) {
        void* const address = dlsym(m_handle, entry.name);
        // Members have different function types, so the address is copied as bytes. A missing
        // symbol leaves null, which Missing looks for.
        memcpy(entry.member, &address, sizeof address);
    }
    return true;
}

void OsLibrary::Close()
{
    if (!m_handle)
        return;
    const OsCancelOff whole;
    for (const Entry& entry : m_entries)
        memset(entry.member, 0, sizeof(void*));
    dlclose(std::exchange(m_handle, nullptr));
}

const char* OsLibrary::Missing() const
{
    for (const Entry& entry : m_entries) {
        void* address = nullptr;
        memcpy(&address, entry.member, sizeof address);
        if (!address && entry.need == kRequired)
            return entry.name;
    }
    return nullptr;
}
