// Compiles the sources of the capability database with the driver's own compiler:
//     dezcompile DRIVER INCLUDE_FOLDER SOURCE_FOLDER DESTINATION_FOLDER
// Doesn't link the driver: it runs right after the driver has been linked.

#include <dlfcn.h>

#include <cstdio>
#include <cstring>
#include <string>

int main(int argc, char** argv)
{
    if (argc != 5) {
        std::fprintf(stderr, "usage: dezcompile DRIVER INCLUDE_FOLDER SOURCE_FOLDER DESTINATION_FOLDER\n");
        return 2;
    }
    void* const driver = dlopen(argv[1], RTLD_LAZY | RTLD_LOCAL);
    const auto entry = driver ? reinterpret_cast<const char* (*)(const char*)>(dlsym(driver, "DezEntry")) : nullptr;
    if (!entry) {
        std::fprintf(stderr, "dezcompile: %s\n", dlerror());
        return 1;
    }
    const std::string task = std::string("<task><include>") + argv[2] + "</include><source>" + argv[3] +
                             "</source><destination>" + argv[4] + "</destination><target>product</target></task>";
    const char* const reply = entry(task.c_str());
    if (std::strcmp(reply, "<status>success</status>") == 0)
        return 0;
    std::fprintf(stderr, "dezcompile: %s\n", reply);
    return 1;
}
