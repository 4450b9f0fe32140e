// What the driver costs a front end: the scanner's module does the same with the driver and without it, and the front end's
// copies of the images are made with a scan and without one.
//
//     open: the driver may add 150 ms to what the module takes
//     set: a setting of a scanner that has everything may take 250 microseconds
//     image: the driver may add 1 ms to what the module takes
//     copies: a scan shall reach 80 percent of the speed of copying alone

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <sstream>
#include <string>
#include <vector>

#include "tests/support/common/installation.h"

namespace {

using Clock = std::chrono::steady_clock;
using Entry = const char* (*)(const char*);

constexpr int kSheets = 100;
constexpr int kImages = 2 * kSheets;

double Milliseconds(Clock::time_point since)
{
    return std::chrono::duration<double, std::milli>(Clock::now() - since).count();
}

std::string Element(const std::string& xml, const std::string& name)
{
    const size_t begin = xml.find("<" + name + ">");
    const size_t end = xml.find("</" + name + ">");
    if (begin == xml.npos || end == xml.npos)
        return "";
    const std::string text = xml.substr(begin + name.size() + 2, end - begin - name.size() - 2);
    return text.starts_with("<![CDATA[") ? text.substr(9, text.size() - 12) : text;
}

std::string Send(Entry entry, const std::string& command, const std::string& arguments = "")
{
    static int id = 0;
    const std::string body = "\n<" + command + ">" + arguments + "</" + command + ">\n</task>\n";
    char head[128];
    snprintf(head, sizeof head, "<task bytes='%020zu' id='%020d' reply='%020d'>", 91 + body.size(), ++id, 0);
    return entry((head + body).c_str());
}

class Library {
public:
    Library(const std::string& path, const char* entry) : m_library(dlopen(path.c_str(), RTLD_LAZY | RTLD_LOCAL))
    {
        m_entry = m_library ? reinterpret_cast<Entry>(dlsym(m_library, entry)) : nullptr;
        if (!m_entry) {
            fprintf(stderr, "%s\n", dlerror());
            exit(1);
        }
    }
    ~Library() { dlclose(m_library); }
    Library(const Library&) = delete;
    Library& operator=(const Library&) = delete;

    operator Entry() const { return m_entry; }

private:
    void* m_library;
    Entry m_entry;
};

void Copy(const std::string& from, const std::string& to)
{
    const int source = open(from.c_str(), O_RDONLY | O_CLOEXEC);
    struct stat info{};
    fstat(source, &info);
    const size_t size = static_cast<size_t>(info.st_size);
    void* const data = mmap(nullptr, size, PROT_READ, MAP_SHARED, source, 0);
    const int target = open(to.c_str(), O_CREAT | O_WRONLY | O_TRUNC | O_CLOEXEC, 0600);
    if (data == MAP_FAILED || write(target, data, size) != info.st_size)
        perror(to.c_str());
    munmap(data, size);
    close(source);
    close(target);
}

// Gives the module alone what the driver sent it, until it asked for an image. There is nobody to call back.
void Repeat(Entry module, const std::string& log)
{
    std::istringstream tasks(log);
    for (std::string line; std::getline(tasks, line) && !line.starts_with("getoutput");)
        if (!line.starts_with("registercallback"))
            Send(module, line.substr(0, line.find(' ')), line.substr(line.find(' ') + 1));
}

// A session with the scanner that has everything, and the driver that knows every setting.
void MeasureSession(const OsTestInstallation& installation, const std::string& script)
{
    constexpr int kSets = 2000;
    const std::string full = installation.Opt("/zor_pilvo/lib/full.so");
    std::filesystem::create_symlink(SUITE_BUILD_DIR "/full/driver.so", full);
    OsTestInstallation::Write(script, "inquiry everything\n");

    double driver;
    double setting;
    std::string opening;
    {
        const Library entry(full, "DriverEntry");
        Clock::time_point begin = Clock::now();
        Send(entry, "interfaceopen", "<callername>bench</callername>");
        Send(entry, "sessionbegin");
        driver = Milliseconds(begin);
        opening = OsTestInstallation::Read(script + ".log");

        begin = Clock::now();
        for (int i = 0; i < kSets; ++i) {
            const std::string reply = Send(entry, "set", "<id>contrast</id><value>" + std::to_string(i % 10) + "</value>");
            if (Element(reply, "status") != "success")
                fprintf(stderr, "%s\n", reply.c_str());
        }
        setting = 1000 * Milliseconds(begin) / kSets;
        Send(entry, "interfaceclose");
    }

    const Library entry(installation.Opt("/zor_pilvo/lib/device.so"), "ScannerEntry");
    const Clock::time_point begin = Clock::now();
    Repeat(entry, opening);
    const double module = Milliseconds(begin);
    Send(entry, "interfaceclose");
    printf("open    module %.0f ms, through the driver %.0f ms\n", module, driver);
    printf("set     %.0f microseconds\n", setting);
}

// Milliseconds for each image. An empty name makes no copies. Place gets the folder where the scanner's own ones lie.
double TakeImages(Entry entry, const std::string& copy, std::string* place = nullptr)
{
    const Clock::time_point begin = Clock::now();
    int images = 0;
    for (std::string status; status.empty() || status == "success" || status == "endofsheet" || status == "noimageready";) {
        const std::string reply = Send(entry, "getoutput");
        status = Element(reply, "status");
        if (status == "noimageready")
            usleep(200);
        if (status != "success")
            continue;
        const std::string file = Element(reply, "imagefilename");
        if (place)
            *place = std::filesystem::path(file).parent_path().parent_path();
        if (!copy.empty())
            Copy(file, copy);
        Send(entry, "imageend", "<imagefilename><![CDATA[" + file + "]]></imagefilename>");
        ++images;
    }
    if (images != kImages)
        fprintf(stderr, "%d images instead of %d\n", images, kImages);
    return Milliseconds(begin) / images;
}

// From several blocks in turn, because the images of a scan aren't in the processor's cache either. They lie where the
// images did: memory that looks like files is read at a speed of its own.
double CopyAlone(const std::string& copy, const std::string& place)
{
    constexpr int kBlocks = 8;
    std::vector<std::string> blocks;
    for (int i = 0; i < kBlocks; ++i) {
        blocks.push_back(place + "/bench" + std::to_string(getpid()) + "_" + std::to_string(i));
        Copy(copy, blocks.back());
    }
    const Clock::time_point begin = Clock::now();
    for (int i = 0; i < kImages; ++i)
        Copy(blocks[i % kBlocks], copy);
    const double milliseconds = Milliseconds(begin) / kImages;
    for (const std::string& block : blocks)
        unlink(block.c_str());
    return milliseconds;
}

}  // namespace

int main()
{
    const OsTestInstallation installation;
    installation.AddModel();
    const std::string script = installation.Var("/script");
    const std::string copy = installation.Var("/copy");
    setenv("ZOR_SIMSCRIPT", script.c_str(), 1);
    MeasureSession(installation, script);
    OsTestInstallation::Write(script, "sheets " + std::to_string(kSheets) + "\n");

    double driver;
    double copying;
    std::string place;
    {
        const Library entry(installation.Opt("/zor_pilvo/lib/driver.so"), "DriverEntry");
        Send(entry, "interfaceopen", "<callername>bench</callername>");
        Send(entry, "sessionbegin");
        Send(entry, "set", "<id>imageresolutionx</id><value>300_dpi</value>");
        Send(entry, "scanbegin");
        copying = TakeImages(entry, copy, &place);
        Send(entry, "scanend");
        OsTestInstallation::Write(script + ".log");
        Send(entry, "set", "<id>imageresolutionx</id><value>100_dpi</value>");
        Send(entry, "scanbegin");
        driver = TakeImages(entry, "");
        Send(entry, "scanend");
        Send(entry, "interfaceclose");
    }

    // The module alone gets what the driver sent it for the same scan.
    const std::string commands = OsTestInstallation::Read(script + ".log");
    double module;
    {
        const Library entry(installation.Opt("/zor_pilvo/lib/device.so"), "ScannerEntry");
        Send(entry, "interfaceopen");
        Send(entry, "sessionbegin");
        Repeat(entry, commands);
        module = TakeImages(entry, "");
        Send(entry, "interfaceclose");
    }
    const double alone = CopyAlone(copy, place);
    printf("image   module %.2f ms, through the driver %.2f ms\n", module, driver);
    printf("copies  alone %.1f ms, with the scan %.1f ms: %.0f percent of the speed\n", alone, copying,
           100 * alone / copying);
}
