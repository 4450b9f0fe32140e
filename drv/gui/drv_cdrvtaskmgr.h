#pragma once
// One end of the channel to the settings program: a socket, its thread, and the documents that wait on their way.

#include <deque>
#include <memory>
#include <string>

#include "os/core/threads/os_costhread.h"
#include "os/net/os_cossocket.h"

struct CDrvTaskMgr {
    // Generous: the answer that the dispatcher waits for may come behind a burst of requests.
    static constexpr size_t kRing = 1024;

    COsThread thread;
    std::unique_ptr<COsSocket> socket;  // none for the dispatcher
    std::deque<std::string> ring;       // under the channel's mutex
};
