#define OS_UNIT "vel_cprojectinstaller"
// Every user's login runs what is installed here, so it must belong to the installing user and be closed to all others. That
// is why COsFile makes none of it: that opens its folders to everybody, and hands what root creates to the logged-in user.

#include "apps/velmond/vel_cprojectinstaller.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "apps/velmond/vel_cdesktopmode.h"
#include "apps/velmond/vel_log.h"
#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_guards.h"
#include "os/core/os_user.h"
#include "os/files/os_sharedpath.h"
#include "os/xml/os_cosresource.h"

namespace fs = std::filesystem;

namespace {

constexpr mode_t kInstalledFolderMode = 0755;
constexpr mode_t kInstalledScriptMode = 0644;
constexpr int kInstallerStopSeconds = 10;
constexpr char kDesktopUnchecked[] = "ZOR_DISABLEDESKTOPCHECK=1";

bool InstallerExit(bool result)
{
    OsLogDebug("Exit method: %s", VelTruth(result));
    return result;
}

fs::path InstallerFolderOf(EOSPATH program)
{
    return fs::path(OsCfgPath(program)).parent_path();
}

bool InstallerMakeFolder(const fs::path& folder)
{
    std::error_code error;
    return fs::is_directory(folder, error) ||
           (folder.has_relative_path() && InstallerMakeFolder(folder.parent_path()) &&
            mkdir(folder.c_str(), kInstalledFolderMode) == 0 && chmod(folder.c_str(), kInstalledFolderMode) == 0);
}

// A new file takes the old one's place: a program that runs keeps its own. 0, or the system's error.
int InstallerPutFile(const fs::path& path, std::string_view content, mode_t mode, const timespec* times = nullptr)
{
    const std::string fresh = path.string() + ".new";
    unlink(fresh.c_str());
    const OsDescriptor file(open(fresh.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR));
    if (!file)
        return errno;
    errno = ENOSPC;  // what a short write means
    if (write(file.Get(), content.data(), content.size()) == static_cast<ssize_t>(content.size()) &&
        fchmod(file.Get(), mode) == 0 && futimens(file.Get(), times) == 0 && fsync(file.Get()) == 0 &&
        rename(fresh.c_str(), path.c_str()) == 0)
        return 0;
    const int error = errno;
    unlink(fresh.c_str());
    return error;
}

int InstallerCopyFile(const fs::path& source, const fs::path& destination)
{
    std::ifstream file(source, std::ios::binary);
    struct stat status;
    if (!file || stat(source.c_str(), &status) != 0)
        return errno;
    std::ostringstream content;
    content << file.rdbuf();
    if (std::cmp_not_equal(content.view().size(), status.st_size))
        return EIO;
    const timespec times[] = {status.st_atim, status.st_mtim};
    const mode_t mode = status.st_mode & S_IXUSR ? kInstalledFolderMode : kInstalledScriptMode;
    return InstallerPutFile(destination, content.view(), mode, times);
}

// What tells an older file from a newer one.
struct InstallerStamp {
    bool binary = false;
    long value = 0;  // a binary's version; of any other file, when it was changed
};

EOSSTS LinuxGetVersion(const fs::path& file, InstallerStamp& stamp)
{
    struct stat status;
    if (stat(file.c_str(), &status) != 0) {
        OsLogError("file not found %s", file.c_str());
        return OS_STS_FILE_NOTFOUND;
    }
    stamp = {COsResource::GetFileType(file.c_str(), nullptr, false) != OS_CFGOSPLATFORM_UNKNOWN, status.st_mtime};
    if (!stamp.binary) {
        OsLogDebug("file is not binary: %s", file.c_str());
        return OS_STS_SUCCESS;
    }
    COsResource resource;
    if (const EOSSTS opened = resource.Open(file.c_str(), "VERSION")) {
        OsLogError("no version resource found %d %s", opened, file.c_str());
        return OS_STS_NODATA;
    }
    const std::string version(static_cast<const char*>(resource.GetPointer()), resource.GetSize());
    OsLogDebug("version resource: %s", version.c_str());
    stamp.value = atol(version.c_str());
    return OS_STS_SUCCESS;
}

// newer: the source shall replace the destination, as it does when they are the same.
EOSSTS LinuxCompareVersion(const fs::path& source, const fs::path& destination, bool& newer)
{
    newer = !COsFile::Exists(destination.c_str());
    if (newer) {
        OsLogDebug("source is newer - destination doesn't exist yet");
        return OS_STS_SUCCESS;
    }
    InstallerStamp ours, theirs;
    if (const EOSSTS status = LinuxGetVersion(source, ours)) {
        OsLogError("unable to get version of the source file %d %s", status, source.c_str());
        return status;
    }
    if (const EOSSTS status = LinuxGetVersion(destination, theirs)) {
        OsLogError("unable to get version of the destination file %d %s", status, destination.c_str());
        return status;
    }
    if (ours.binary != theirs.binary) {
        OsLogError("source and destination are not the same type %d %d", !ours.binary, !theirs.binary);
        return OS_STS_FAIL;
    }
    newer = ours.value >= theirs.value;
    if (!ours.binary)
        OsLogDebug(newer ? "source is newer - time %ld >= %ld" : "source is not newer - time %ld < %ld", ours.value,
                   theirs.value);
    else if (ours.value == theirs.value)
        OsLogDebug("source is same version %08ld == %08ld", ours.value, theirs.value);
    else
        OsLogDebug(newer ? "source is newer - version %08ld >= %08ld" : "source is not newer - version %08ld < %08ld",
                   ours.value, theirs.value);
    return OS_STS_SUCCESS;
}

// A folder comes without its content.
bool InstallerCopyEntry(const fs::path& source, const fs::path& destination)
{
    std::error_code ignored;
    if (fs::is_directory(source, ignored)) {
        OsLogDebug("create sub folder: %s", destination.c_str());
        if (InstallerMakeFolder(destination))
            return true;
        OsLogError("unable to create folder %s", destination.c_str());
        return false;
    }
    if (!fs::is_regular_file(source, ignored))
        return true;
    bool newer = false;
    if (const EOSSTS status = LinuxCompareVersion(source, destination, newer)) {
        OsLogError("unable to get version %d", status);
        return false;
    }
    if (!newer)
        return true;
    OsLogDebug("copy file: %s -> %s", source.c_str(), destination.c_str());
    const int error = InstallerCopyFile(source, destination);
    if (error != 0)
        OsLogError("unable to copy file (%d) %s -> %s", error, source.c_str(), destination.c_str());
    return error == 0;
}

bool InstallerCopyFolder(const fs::path& source, const fs::path& installed)
{
    OsLogDebug("create vel folder: %s", installed.c_str());
    if (!InstallerMakeFolder(installed)) {
        OsLogError("unable to create vel folder %s", installed.c_str());
        return false;
    }
    std::error_code error;
    for (fs::directory_iterator entry(source, error), end; entry != end; entry.increment(error))
        if (!InstallerCopyEntry(entry->path(), installed / entry->path().filename()))
            return false;
    return !error;
}

// An administrator who has made one of them for a buttons or a debug file has closed it to everybody else.
void InstallerShareFolders()
{
    const std::string brand = OsCfgPath(OS_PATH_WRITEABLE_FOLDER_BRAND_LEGACY);
    for (const char* const name :
         {"", "/common", "/common/debug", "/common/velmond", "/common/velmond/filters", "/common/velmond/lists"}) {
        const std::string folder = brand + name;
        COsFile::Create(folder.c_str());
        const OsOpenedFile opened = OsPathOpen(folder.c_str(), O_RDONLY | O_DIRECTORY);
        struct stat status;
        if (!opened || fstat(opened.Get(), &status) != 0 ||
            (status.st_uid == 0 && (status.st_mode & 0777) != 0777 && fchmod(opened.Get(), 0777) != 0))
            OsLogError("unable to share <%s> with everybody: %d", folder.c_str(), errno);
    }
}

// Opens the scanners on USB to those who scan, also without the service. It was written when the model was installed.
std::string InstallerDeviceRule()
{
    return "/etc/udev/rules.d/60-" + InstallerFolderOf(OS_PATH_READABLE_FILE_VELMONDEXE).parent_path().filename().string() +
           "-scanner.rules";
}

}  // namespace

std::string CProjectInstaller::GetScannerServiceName()
{
    return COsCfg::GetBrandValue(OS_CFGBRANDTAG_COMPANYPREFIX) + std::string("scanner");
}

bool CProjectInstaller::Install(bool withloginscript)
{
    OsLogDebug("Enter method: CProjectInstaller::Install(%s)", VelTruth(withloginscript));
    InstallerShareFolders();
    const fs::path source = InstallerFolderOf(OS_PATH_READABLE_FILE_APPLICATION);
    const fs::path installed = InstallerFolderOf(OS_PATH_READABLE_FILE_VELMONDEXE);
    if ((withloginscript && !DesktopAddLinux()) ||
        (!OsCfgIsSame(source.string(), installed.string()) && !InstallerCopyFolder(source, installed)))
        return InstallerExit(false);
    chmod(installed.c_str(), kInstalledFolderMode);
    OsLogDebug("desktop script created");
    return InstallerExit(true);
}

bool CProjectInstaller::Uninstall(bool deletefiles)
{
    OsLogDebug("Enter method: CProjectInstaller::Uninstall(%s)", VelTruth(deletefiles));
    if (!deletefiles)
        OsLogDebug("uninstall - do NOT delete vel files, just the task that runs it");
    const bool stopped = DesktopStopLinux(/*removescript=*/true, kInstallerStopSeconds);
    return InstallerExit((!deletefiles || RemoveFiles()) && stopped);
}

bool CProjectInstaller::UninstallWithin()
{
    OsLogDebug("Enter method: CProjectInstaller::UninstallWithin()");
    unlink(InstallerDeviceRule().c_str());  // no model is left that needs it
    return InstallerExit(DesktopStopLinux(/*removescript=*/true, kInstallerStopSeconds));
}

bool CProjectInstaller::Start(int waitseconds)
{
    OsLogDebug("Enter method: CProjectInstaller::Start(%d)", waitseconds);
    return InstallerExit(!DesktopExistsLinux() || DesktopRunLinux());
}

bool CProjectInstaller::Stop(int waitseconds)
{
    OsLogDebug("Enter method: CProjectInstaller::Stop(%d)", waitseconds);
    return InstallerExit(DesktopStopLinux(/*removescript=*/false, waitseconds));
}

bool CProjectInstaller::RemoveFiles()
{
    OsLogDebug("remove files");
    const fs::path installed = InstallerFolderOf(OS_PATH_READABLE_FILE_VELMONDEXE);
    COsFile::Delete(installed.c_str(), OS_FILETYPE_FOLDER, /*recursive=*/true);
    return !COsFile::Exists(installed.c_str());
}

// ---- The login script, and the desktops' entry: the display managers of most desktops run no login shell ----

std::string CProjectInstaller::DesktopScriptLinux()
{
    return "/etc/profile.d/" + GetScannerServiceName() + ".sh";
}

std::string CProjectInstaller::DesktopEntryLinux()
{
    return "/etc/xdg/autostart/" + GetScannerServiceName() + ".desktop";
}

bool CProjectInstaller::DesktopExistsLinux()
{
    const bool exists = COsFile::Exists(DesktopScriptLinux().c_str());
    OsLogDebug("%s", exists ? "desktop script exists" : "desktop script not there or not sure");
    return exists;
}

bool CProjectInstaller::DesktopAddLinux()
{
    const std::string program = OsCfgPath(OS_PATH_READABLE_FILE_VELMONDEXE);
    // In a session of its own: what is typed at the shell's prompt, and the shell's end, don't reach it. Somebody else may
    // be logged in, too: then each has an instance that waits for its turn.
    const std::string script =
        "# runs velmond in desktop mode when user logs in\n"
        "if [ -f \"" +
        program +
        "\" ]; then\n"
        "\tsh -c \"" +
        kDesktopUnchecked + " setsid " + program +
        " -d > /dev/null 2>&1 &\"\n"
        "fi\n";
    const std::string entry =
        "[Desktop Entry]\n"
        "Type=Application\n"
        "Name=Scanner buttons\n"
        "TryExec=" +
        program +
        "\n"
        "Exec=env " +
        kDesktopUnchecked + " " + program +
        " -d\n"
        "NoDisplay=true\n";
    InstallerMakeFolder(fs::path(DesktopEntryLinux()).parent_path());
    for (const auto& [path, content] : {std::pair{DesktopScriptLinux(), script}, {DesktopEntryLinux(), entry}}) {
        OsLogDebug("create desktop script file (%s)", path.c_str());
        if (const int error = InstallerPutFile(path, content, kInstalledScriptMode)) {
            OsLogError("***unable to create script file (%d)***", error);
            return false;
        }
    }
    return true;
}

bool CProjectInstaller::DesktopRemoveLinux()
{
    bool removed = true;
    for (const std::string& path : {DesktopScriptLinux(), DesktopEntryLinux()}) {
        if (unlink(path.c_str()) == 0) {
            OsLogDebug("desktop script was removed");
        } else if (errno == ENOENT) {
            OsLogDebug("script was previously removed");
        } else {
            OsLogError("could not remove script");
            removed = false;
        }
    }
    return removed;
}

bool CProjectInstaller::DesktopRunLinux()
{
    // The script doesn't wait for the service, which would end at once.
    if (!OsFindServedUser().found)
        return false;
    const std::string command = "sh " + DesktopScriptLinux();
    OsLogDebug("run script: %s", command.c_str());
    if (const int status = COsCfg::System(command.c_str())) {
        OsLogError("error returned from desktop script %d", status);
        return false;
    }
    OsLogDebug("desktop script started");
    return true;
}

bool CProjectInstaller::DesktopStopLinux(bool removescript, int waitseconds)
{
    const bool removed = !removescript || DesktopRemoveLinux();
    if (CDesktopMode::Stop(/*all=*/true, waitseconds))
        return removed;
    OsLogError("Unable to stop all desktops");
    return false;
}
