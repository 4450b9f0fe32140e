#define OS_UNIT "carrier"
// A small library with a framework of its own, as the driver and a scanner's module are. It serves the test that has
// several of them in one process.

#include <string>

#include "os/config/os_coscfg.h"
#include "os/config/os_services.h"
#include "os/core/os_habits.h"
#include "os/core/threads/os_costhread.h"

const char* g_szOsXml =
    "<arguments><uniquename>carrier</uniquename><entity>utility</entity><loglevel>0</loglevel></arguments>";

namespace {

struct CarrierWork {
    int thread;
    int lines;
};

void* CarrierLog(void* thread)
{
    const CarrierWork& work = *static_cast<CarrierWork*>(static_cast<COsThread*>(thread)->GetArg());
    for (int line = 0; line < work.lines; ++line)
        OsLogProgress("thread %d line %d %s.", work.thread, line, std::string(line % 50 * 20, 'x').c_str());
    return nullptr;
}

}  // namespace

// Opens its services, logs from several threads while a child with services of its own runs, and closes them again.
// The child's exit code, or -1.
extern "C" int CarrierRun(const char* child, int threads, int lines)
{
    OsServicesProcessInterfaceOpen("<task><interfaceopen><callername>tester</callername></interfaceopen></task>", false);
    OsServicesStart(nullptr, 0);
    int code = -1;
    {
        COsThread process;
        auto* const workers = new COsThread[threads];
        auto* const work = new CarrierWork[threads];
        for (int thread = 0; thread < threads; ++thread) {
            work[thread] = {thread, lines};
            workers[thread].Start("log", CarrierLog, &work[thread]);
        }
        if (process.Spawn(0, child, child, std::to_string(lines).c_str(), nullptr) == OS_STS_SUCCESS &&
            process.SpawnWait(30000) == OS_STS_SUCCESS)
            code = process.SpawnExitCode();
        for (int thread = 0; thread < threads; ++thread)
            workers[thread].ThreadWait(30000);
        delete[] workers;
        delete[] work;
    }
    OsServicesStop();
    return code;
}

extern "C" void CarrierSetEnv(const char* name)
{
    COsCfg::SetEnv(name, "set");
}
