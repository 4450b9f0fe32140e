// A small application that hears of scanners and their buttons, to start your own from:
//
//     watchscanner DRIVER.so [--xml]
//
// It prints a line for each event ("connected", "button 1", "disconnected", ...), or with --xml the whole document, until
// it is interrupted. The events come from the service velmond, which the driver starts when it doesn't run.

#include <dlfcn.h>
#include <signal.h>

#include <cstdio>
#include <string>

namespace {

using Entry = const char* (*)(const char*);

// The first element of that name, without its tags.
std::string Get(const std::string& xml, const std::string& name)
{
    const size_t begin = xml.find("<" + name + ">");
    const size_t end = xml.find("</" + name + ">", begin);
    return end == std::string::npos ? "" : xml.substr(begin + name.size() + 2, end - begin - name.size() - 2);
}

// Called on a thread of the driver, also before registerbegin has returned. It must not call DeviceEvent.
const void* OnEvent(const char* document, void* wholedocuments)
{
    const std::string event = Get(document, "event");
    if (*static_cast<bool*>(wholedocuments))
        puts(document);
    else
        puts((event == "button" ? event + " " + Get(document, "button") : event).c_str());
    fflush(stdout);
    return nullptr;
}

bool Send(Entry entry, const std::string& command, const std::string& arguments = "")
{
    static int id = 0;
    constexpr size_t kHead = 90;
    const std::string body = "\n<" + command + ">" + arguments + "</" + command + ">\n</task>\n";
    char head[128];
    snprintf(head, sizeof head, "<task bytes='%020zu' id='%020d' reply='%020d'>", kHead + body.size(), ++id, 0);
    const std::string status = Get(entry((head + body).c_str()), "status");
    if (status != "success")
        fprintf(stderr, "watchscanner: %s: %s\n", command.c_str(), status.c_str());
    return status == "success";
}

}  // namespace

int main(int argc, char** argv)
{
    bool wholedocuments = argc == 3 && argv[2] == std::string("--xml");
    if (argc != 2 && !wholedocuments) {
        fprintf(stderr, "usage: watchscanner DRIVER.so [--xml]\n");
        return 2;
    }
    void* const driver = dlopen(argv[1], RTLD_NOW | RTLD_LOCAL);
    const auto entry = reinterpret_cast<Entry>(driver ? dlsym(driver, "DeviceEvent") : nullptr);
    if (!entry) {
        fprintf(stderr, "watchscanner: %s\n", dlerror());
        return 1;
    }
    // Blocked before the driver starts its threads, so that only sigwait takes them.
    sigset_t endings;
    sigemptyset(&endings);
    sigaddset(&endings, SIGINT);
    sigaddset(&endings, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &endings, nullptr);

    char arguments[256];
    snprintf(arguments, sizeof arguments,
             "<callername>watchscanner</callername><register><callbackname>events</callbackname>"
             "<functionptr>%016zx</functionptr><userargumentptr>%016zx</userargumentptr></register>",
             reinterpret_cast<size_t>(OnEvent), reinterpret_cast<size_t>(&wholedocuments));
    if (!Send(entry, "interfaceopen", arguments))
        return 1;
    const bool listens = Send(entry, "registerbegin");
    if (int signal = 0; listens) {
        fputs("watching\n", stderr);
        sigwait(&endings, &signal);
        Send(entry, "registerend");
    }
    return Send(entry, "interfaceclose") && listens ? 0 : 1;
}
