// A small scanning application, to start your own from. It loads the driver, opens a session, changes the settings it is
// asked to, scans, and keeps each image as a TIFF file, numbered on from those that the folder already has:
//
//     scanpages DRIVER.so [--set id=value]... [--profile NAME] [--out FOLDER]
//
// Everything goes through one function: a task document in, a reply document out. An image stays in a file or shared block
// that the reply names, until imageend gives it back. A reply's text stays until the same thread's next call. One command
// runs at a time; only "get" of the "eventlist" and "scanrequeststop" get through beside it. After interfaceclose the
// library has to be unloaded; loaded anew, it can be opened again. docs/applications.md tells the rest.

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <tiffio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

namespace {

using Entry = const char* (*)(const char*);

// The first element of that name, without its tags and without a CDATA wrapper.
std::string Get(const std::string& xml, const std::string& name, size_t from = 0)
{
    const std::string start = "<" + name + ">";
    const size_t begin = xml.find(start, from);
    const size_t end = xml.find("</" + name + ">", begin);
    if (begin == std::string::npos || end == std::string::npos)
        return "";
    std::string text = xml.substr(begin + start.size(), end - begin - start.size());
    if (text.starts_with("<![CDATA[") && text.ends_with("]]>"))
        text = text.substr(9, text.size() - 12);
    return text;
}

std::string Element(const std::string& name, const std::string& content)
{
    return "<" + name + ">" + content + "</" + name + ">";
}

class Scanner {
public:
    explicit Scanner(const char* library)
    {
        void* const driver = dlopen(library, RTLD_NOW | RTLD_LOCAL);
        if (!driver)
            throw std::runtime_error(dlerror());
        m_entry = reinterpret_cast<Entry>(dlsym(driver, "DriverEntry"));
        if (!m_entry)
            throw std::runtime_error("the library has no DriverEntry");
    }

    ~Scanner()
    {
        if (m_open)
            Send("interfaceclose", "");
    }

    std::string Send(const std::string& command, const std::string& arguments)
    {
        char head[128];
        const std::string body = "\n" + Element(command, arguments) + "\n</task>\n";
        constexpr int kHead = 90;
        snprintf(head, sizeof head, "<task bytes='%020zu' id='%020d' reply='%020d'>", kHead + body.size(), ++m_id, 0);
        return m_entry((head + body).c_str());
    }

    // The reply of a command that must succeed.
    std::string Do(const std::string& command, const std::string& arguments, const std::string& what)
    {
        const std::string reply = Send(command, arguments);
        if (Get(reply, "status") != "success")
            throw std::runtime_error(what + ": " + Get(reply, "status"));
        return reply;
    }

    void Open(const std::string& profile)
    {
        m_open = true;  // an open that fails is closed, too
        Do("interfaceopen", Element("callername", "scanpages"), "the driver can't be opened");
        const std::string reply = Do("sessionbegin", profile.empty() ? "" : Element("profileitem", profile), "no scanner");
        // The driver takes its default for a profile that it doesn't know.
        if (!profile.empty() && Get(Send("get", Element("id", "profileitem")), "value") != profile)
            throw std::runtime_error("there is no profile " + profile);
        printf("Scanner: %s\n", Get(reply, "value", reply.find("<id>model</id>")).c_str());
    }

private:
    Entry m_entry = nullptr;
    int m_id = 0;
    bool m_open = false;
};

// A file or shared block, read-only.
class Block {
public:
    explicit Block(const std::string& name)
    {
        const int file = open(name.c_str(), O_RDONLY | O_CLOEXEC);
        struct stat info{};
        if (file < 0 || fstat(file, &info) != 0)
            throw std::runtime_error("can't open the image " + name);
        m_size = static_cast<size_t>(info.st_size);
        m_data = mmap(nullptr, m_size, PROT_READ, MAP_SHARED, file, 0);
        close(file);
        if (m_data == MAP_FAILED)
            throw std::runtime_error("can't read the image " + name);
    }
    ~Block() { munmap(m_data, m_size); }
    Block(const Block&) = delete;
    Block& operator=(const Block&) = delete;

    const uint8_t* data() const { return static_cast<const uint8_t*>(m_data); }
    size_t size() const { return m_size; }

private:
    void* m_data;
    size_t m_size;
};

// How a JPEG stores its colours: rows and columns for each sample of the second component.
std::pair<int, int> JpegSubsampling(const uint8_t* data, size_t size)
{
    for (size_t at = 2; at + 12 < size && data[at] == 0xFF;) {
        const uint8_t marker = data[at + 1];
        if (marker >= 0xC0 && marker <= 0xC2)
            return {data[at + 11] >> 4, data[at + 11] & 15};
        at += 2 + (data[at + 2] << 8 | data[at + 3]);
    }
    return {1, 1};
}

// The last image that a folder has, by its number.
int LastNumber(const std::string& folder)
{
    int last = 0;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        int number = 0;
        if (sscanf(entry.path().filename().c_str(), "image%d.tif", &number) == 1)
            last = std::max(last, number);
    }
    return last;
}

// A new file with the next free number: another scan may write into the same folder.
int NewFile(const std::string& folder, int& number, std::string& name)
{
    for (;;) {
        char text[32];
        snprintf(text, sizeof text, "image%04d.tif", ++number);
        name = text;
        const int file = open((folder + "/" + name).c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
        if (file >= 0)
            return file;
        if (errno != EEXIST)
            throw std::runtime_error("can't write " + folder + "/" + name + ": " + strerror(errno));
    }
}

std::string WriteTiff(const std::string& folder, int& number, const std::string& report)
{
    const Block block(Get(report, "imagefilename"));
    const size_t size = std::min<size_t>(block.size(), std::strtoull(Get(report, "imagesize").c_str(), nullptr, 10));
    const int resolution = atoi(Get(report, "imageresolutionx").c_str());
    const int width = static_cast<int>(atol(Get(report, "imagewidth").c_str()) * resolution / 1200);
    const int height = static_cast<int>(atol(Get(report, "imageheight").c_str()) * resolution / 1200);
    const std::string format = Get(report, "imageformat");
    const std::string compression = Get(report, "compressionmode");
    const bool bitonal = format == "bw";
    const bool color = format == "rgb_24";
    const bool jpeg = compression.starts_with("jpeg");
    const bool group4 = compression == "group4";

    std::string name;
    TIFF* const tiff = TIFFFdOpen(NewFile(folder, number, name), name.c_str(), "w");
    if (!tiff)
        throw std::runtime_error("can't write " + name);
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, width);
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, height);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, bitonal ? 1 : 8);
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, color ? 3 : 1);
    TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, height);
    TIFFSetField(tiff, TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH);
    TIFFSetField(tiff, TIFFTAG_XRESOLUTION, static_cast<double>(resolution));
    TIFFSetField(tiff, TIFFTAG_YRESOLUTION, static_cast<double>(resolution));
    TIFFSetField(tiff, TIFFTAG_COMPRESSION, jpeg ? COMPRESSION_JPEG : group4 ? COMPRESSION_CCITTFAX4 : COMPRESSION_NONE);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC,
                 group4   ? PHOTOMETRIC_MINISWHITE
                 : !color ? PHOTOMETRIC_MINISBLACK
                 : jpeg   ? PHOTOMETRIC_YCBCR
                          : PHOTOMETRIC_RGB);
    if (jpeg && color) {
        const auto [x, y] = JpegSubsampling(block.data(), size);
        TIFFSetField(tiff, TIFFTAG_YCBCRSUBSAMPLING, x, y);
    }
    const bool written = TIFFWriteRawStrip(tiff, 0, const_cast<uint8_t*>(block.data()), static_cast<tmsize_t>(size)) >= 0;
    TIFFClose(tiff);
    if (!written)
        throw std::runtime_error("can't write " + name);
    return name;
}

void Show(Scanner& scanner, const std::string& id)
{
    const std::string reply = scanner.Send("get", Element("id", id));
    if (Get(reply, "status") != "success")
        return;
    printf("  %-18s %-12s", id.c_str(), Get(reply, "valuecurrent").c_str());
    const char* separator = " (";
    for (size_t at = reply.find("<enumitem>"); at != std::string::npos; at = reply.find("<enumitem>", at + 1)) {
        printf("%s%s", separator, Get(reply, "value", at).c_str());
        separator = ", ";
    }
    printf("%s\n", *separator == ',' ? ")" : "");
}

int Scan(Scanner& scanner, const std::string& folder)
{
    scanner.Do("scanbegin", "", "the scan can't begin");
    int number = LastNumber(folder);
    for (int images = 0;;) {
        const std::string reply = scanner.Send("getoutput", "");
        const std::string status = Get(reply, "status");
        if (status == "noimageready" || status == "endofsheet") {
            usleep(20000);  // a larger application waits for the driver's event instead
            continue;
        }
        if (status != "success") {
            scanner.Send("scanend", "");
            if (status != "endofoutput")
                throw std::runtime_error("the scan ended early: " + status);
            return images;
        }
        const std::string report = Get(reply, "reportimage");
        const std::string name = WriteTiff(folder, number, report);
        ++images;
        printf("  %s  %-8s %s, %s\n", name.c_str(), Get(report, "cameratype").c_str(), Get(report, "imageformat").c_str(),
               Get(report, "imageresolutionx").c_str());
        fflush(stdout);
        scanner.Do("imageend", Element("imagefilename", Get(report, "imagefilename")), "the image can't be given back");
    }
}

}  // namespace

int main(int argc, char** argv)
try {
    std::vector<std::pair<std::string, std::string>> settings;
    std::string profile;
    std::string folder = "scans";
    for (int i = 2; i < argc; i += 2) {
        const std::string option = argv[i];
        const std::string value = i + 1 < argc ? argv[i + 1] : "";
        const size_t equals = value.find('=');
        if (option == "--set" && equals != std::string::npos)
            settings.emplace_back(value.substr(0, equals), value.substr(equals + 1));
        else if (option == "--profile" && !value.empty())
            profile = value;
        else if (option == "--out" && !value.empty())
            folder = value;
        else
            argc = 0;
    }
    if (argc < 2) {
        fprintf(stderr, "usage: scanpages DRIVER.so [--set id=value]... [--profile NAME] [--out FOLDER]\n");
        return 2;
    }
    std::filesystem::create_directories(folder);

    Scanner scanner(argv[1]);
    scanner.Open(profile);
    for (const auto& [id, value] : settings)
        scanner.Do("set", Element("id", id) + Element("value", value), id + " can't be " + value);
    for (const char* const id : {"papersource", "inputdocument", "imageformat", "imageresolutionx"})
        Show(scanner, id);
    const int images = Scan(scanner, folder);
    scanner.Do("sessionend", "", "the session can't be ended");
    printf("%d images in %s\n", images, std::filesystem::absolute(folder).c_str());
    return 0;
} catch (const std::exception& failure) {
    fprintf(stderr, "scanpages: %s\n", failure.what());
    return 1;
}
