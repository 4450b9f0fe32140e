#define OS_UNIT "os_standardstreams"

#include "os/core/os_standardstreams.h"

#include <fcntl.h>
#include <unistd.h>

void OsOpenStandardStreams()
{
    int stream;
    while ((stream = open("/dev/null", O_RDWR)) >= 0 && stream <= STDERR_FILENO) {
    }
    close(stream);
}
