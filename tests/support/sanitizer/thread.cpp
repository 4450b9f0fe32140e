// In every program under the thread sanitizer. Its first report, also of a hidden race, reads all libraries' symbols under a
// lock of the loader. For that it calls functions which umockdev's preload replaces, and each of these asks the loader for
// the real one at its first call. Beside a thread that is just opening a library both would wait for ever.

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

[[gnu::constructor]] void CallOnceWhatTheSanitizerCalls()
{
    struct stat about;
    lstat("/", &about);
    char target[1];
    [[maybe_unused]] const ssize_t length = readlink("/proc/self/exe", target, sizeof target);
    close(open("/dev/null", O_RDONLY));
}

}  // namespace
