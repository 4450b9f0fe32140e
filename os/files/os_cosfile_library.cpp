#define OS_UNIT "os_cosfile"

#include <cxxabi.h>
#include <dlfcn.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/core/os_environment.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_cosfileimpl.h"

namespace {

constexpr char kLibraryPath[] = "LD_LIBRARY_PATH";

// While it lives, a library that is loaded finds this process's start-up arguments in the environment.
class LibraryArguments {
public:
    LibraryArguments() { COsCfg::ServicesArgumentsSetAndLock(true); }
    ~LibraryArguments() { COsCfg::ServicesArgumentsSetAndLock(false); }
    LibraryArguments(const LibraryArguments&) = delete;
    LibraryArguments& operator=(const LibraryArguments&) = delete;
};

// Names a folder for what a library starts while it is loaded; afterwards the variable is as it was.
class LibrarySearchPath {
public:
    explicit LibrarySearchPath(const std::string& folder)
    {
        if (const OsEnvironmentLock lock; const char* const value = getenv(kLibraryPath))
            m_former = value;
        COsCfg::SetEnv(kLibraryPath, folder.c_str());
    }
    ~LibrarySearchPath() { COsCfg::SetEnv(kLibraryPath, m_former ? m_former->c_str() : nullptr); }
    LibrarySearchPath(const LibrarySearchPath&) = delete;
    LibrarySearchPath& operator=(const LibrarySearchPath&) = delete;

private:
    std::optional<std::string> m_former;
};

bool LibraryIsPath(const char* name)
{
    return name[0] == '/' || name[0] == '\\' || (name[0] && name[1] == ':');
}

// A plain name means a file of the current folder: the loader's search path is never used.
std::string LibraryFile(const char* name)
{
    const bool complete = strstr(name, ".so") || strstr(name, ".ds");
    return std::string(LibraryIsPath(name) ? "" : "./") + name + (complete ? "" : ".so");
}

void* LibraryOpen(const std::string& file)
{
    const LibraryArguments arguments;
    OsLogDebug("dlopen(%s) - new", file.c_str());
    try {
        return dlopen(file.c_str(), RTLD_LAZY);
    } catch (abi::__forced_unwind&) {
        throw;
    } catch (...) {
        OsLogError("dlopen threw an exception...%s", file.c_str());
        return nullptr;
    }
}

std::string LibrarySymbolPart(const std::string& name)
{
    return std::to_string(name.size()) + name;
}

// The symbol of the static member Class::Class_Function(argument*), or of the same below a qualifier "Namespace::".
// Empty when the name has no such form.
std::string LibraryMemberSymbol(const char* procedure, const char* argument)
{
    std::string name(procedure);
    std::string qualifier;
    if (const size_t colons = name.find("::"); colons != std::string::npos) {
        qualifier = LibrarySymbolPart(name.substr(0, colons));
        name.erase(0, colons + 2);
    }
    const size_t underscore = name.find('_');
    if (underscore == std::string::npos)
        return "";
    return "_ZN" + qualifier + LibrarySymbolPart(name.substr(0, underscore)) + LibrarySymbolPart(name) + "EP" +
           LibrarySymbolPart(argument);
}

// A simulated scanner module is made and released by two free functions, whatever the class in the name.
std::string LibrarySimulationSymbol(const char* procedure)
{
    const char* const colons = strstr(procedure, "::");
    const char* const underscore = strchr(colons ? colons + 2 : procedure, '_');
    for (const char* free : {"_Create", "_Destroy"})
        if (underscore && strcmp(underscore, free) == 0)
            return "_Z" + LibrarySymbolPart(std::string("CSimTarpon") + free) + "P11SimCallback";
    return LibraryMemberSymbol(procedure, "SimCallback");
}

}  // namespace

EOSSTS COsFile::SharedLibraryLoad(const char* library, EOSFILEOPEN open, const char* alternate, uint32_t flags)
{
    OS_FORWARD(m_posfileimpl, OS_STS_FAIL);
    if (OsLogIsDebug()) {
        OsLogAt(OS_LOG_PROGRESS, "SharedLibraryLoad(%s,%d,%s,0x%x)", library ? library : "", open,
                alternate ? alternate : "", flags);
        g_poslog->LogMemoryUsage();
    }
    if (!library || !*library) {
        OsLogError("a_szLibrary is NULL...");
        return OS_STS_BADARG;
    }
    if (alternate && *alternate != '+') {
        OsLogSerious("Alternate library must started with + sign");
        return OS_STS_FAIL;
    }
    const std::string file = LibraryFile(library);
    if (LibraryIsPath(library) && !Exists(library) && !Exists(file.c_str())) {
        if (!(flags & OS_SHAREFLAG_QUIET) && OsLogIsDebug())
            OsLogError("a_szLibrary not found...<%s>", library);
        return OS_STS_FILE_NOTFOUND;
    }

    void* handle = nullptr;
    switch (open) {
    case OS_FILEOPEN_CREATE: handle = LibraryOpen(file); break;
    case OS_FILEOPEN_EXISTING:
        OsLogDebug("dlopen(%s) - existing", file.c_str());
        handle = dlopen(file.c_str(), RTLD_LAZY | RTLD_NOLOAD);
        break;
    default: OsLogError("Unrecognized a_eosfileopen...%d", open); return OS_STS_BADARG;
    }
    if (handle) {
        m_posfileimpl->m_pvLibrary = handle;
        OsLogDebug("dlopen succeeded...<%s>", file.c_str());
        OsLogDebug("SharedLibrary: load %p <%s>", handle, file.c_str());
        return OS_STS_SUCCESS;
    }

    if (alternate) {
        const std::string other = std::string(library) + (alternate + 1);
        std::optional<LibrarySearchPath> search;
        if (open == OS_FILEOPEN_CREATE && (flags & (OS_SHAREFLAG_ALTSEARCH | OS_SHAREFLAG_ADDDIRECTORY)))
            search.emplace(file.substr(0, file.rfind('/')));
        return SharedLibraryLoad(other.c_str(), open, nullptr, flags);
    }
    if (open == OS_FILEOPEN_CREATE) {
        const char* const reason = dlerror();
        OsLogDebug("dlopen failed...<%s>", file.c_str());
        OsLogDebug("<%s>", reason ? reason : "");
    }
    m_posfileimpl->m_pvLibrary = nullptr;
    errno = 0;
    return OS_STS_FAIL;
}

void* COsFile::SharedLibraryGetProc(const char* procedure, void* library, EOSFILEMANGLE mangle)
{
    OS_FORWARD(m_posfileimpl, nullptr);
    if (!procedure) {
        OsLogError("a_szProcedure is NULL...");
        return nullptr;
    }
    if (library == OS_FILE_OWNLIBRARY) {
        library = m_posfileimpl->m_pvLibrary;
        if (!library) {
            OsLogError("Must open a library first...");
            return nullptr;
        }
    }

    std::string symbol;
    switch (mangle) {
    case OS_FILEMANGLE_NONE: return dlsym(library, procedure);
    case OS_FILEMANGLE_XMLCALLBACK: symbol = LibraryMemberSymbol(procedure, "OsXmlCallback"); break;
    case OS_FILEMANGLE_SIMCALLBACK: symbol = LibrarySimulationSymbol(procedure); break;
    default: OsLogSerious("Unrecognized %d...", mangle); return nullptr;
    }
    if (symbol.empty()) {
        OsLogSerious("Badly constructed szProcedure...<%s>", procedure);
        return nullptr;
    }
    void* const address = dlsym(library, symbol.c_str());
    if (!address)
        OsLogSerious("dlsym failed...<%s>", symbol.c_str());
    return address;
}

void COsFile::SharedLibraryFree()
{
    OS_FORWARD(m_posfileimpl, );
    void* const library = std::exchange(m_posfileimpl->m_pvLibrary, nullptr);
    if (!library)
        return;
    OsLogDebug("SharedLibrary: free %p", library);
    dlclose(library);
}

bool COsFile::SharedLibraryInUse()
{
    OS_FORWARD(m_posfileimpl, false);
    return m_posfileimpl->m_pvLibrary != nullptr;
}

bool COsFile::SharedLibraryExists(const char* name)
{
    if (!name) {
        OsLogSerious("a_szFilename is null...");
        return false;
    }
    if (!*name) {
        OsLogSerious("a_szFilename is empty...");
        return false;
    }
    if (strstr(name, ".so"))
        OsLogSerious("badly formed name (don't include the extension!)...");
    char file[512] = "";
    PathSet(file, sizeof(file), name);
    return COsString::SStrCat(file, sizeof(file), ".so") && Exists(file);
}
