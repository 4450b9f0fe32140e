/*
 * Moves whole byte strings through a COsSocket and holds the fixture that the socket tests derive
 * from. One Write or Read may handle only part of the bytes, so NetTestWrite and NetTestRead
 * advance by the reported count until all is done or a call fails. NetTestReadStatus serves tests
 * that care only how a single read ends.
 */
#pragma once
// What the tests of this room stand on: a network and an installation of their own, with the services running.

#include <gtest/gtest.h>

#include <chrono>
#include <cstring>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/net/os_cossocket.h"
#include "tests/support/common/installation.h"
#include "tests/support/common/network.h"
#include "tests/support/framework/program.h"

class NetTest : public testing::Test {
protected:
    static void Configure(EOSCFGTAG tag, const char* value)
    {
        // The setting outlives this call, so it gets a copy of the value and is told that it owns
        // it.
        g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, tag, strdup(value), /*owned=*/true);
    }

    template <class Work>
    static long Milliseconds(Work work)
    {
        const auto begin = std::chrono::steady_clock::now();
        work();
        return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - begin).count();
    }

    // Members are built in this order and destroyed in reverse, so the services start last and end
    // first.
    OsTestNetwork m_network;
    OsTestInstallation m_installation;
    OsTestServices m_services;
};

// Bytes in which a shifted or repeated piece shows.
inline std::string NetTestBytes(size_t size)
{
    std::string bytes(size, '\0');
    // 251 is no power of two, so the pattern doesn't line up with usual block sizes. The second
    // term shifts it every 64 KiB: byte 65536 is 25 + 1 = 26.
    for (size_t at = 0; at < size; ++at)
        bytes[at] = static_cast<char>(at % 251 + at / 65536);
    return bytes;
}

inline EOSSTS NetTestWrite(COsSocket& socket, const std::string& bytes)
{
    EOSSTS status = OS_STS_SUCCESS;
    for (size_t sent = 0, count = 0; sent < bytes.size() && status == OS_STS_SUCCESS; sent += count)
        status = socket.Write(reinterpret_cast<const unsigned char*>(bytes.data()) + sent, bytes.size() - sent, &count);
    return status;
}

// Less when a read fails.
inline std::string NetTestRead(COsSocket& socket, size_t size)
{
    std::string bytes(size, '\0');
    size_t got = 0;
    for (size_t count = 0; got < size && socket.Read(reinterpret_cast<unsigned char*>(bytes.data()) + got, size - got,
                                                     &count, kTestPatienceMs) == OS_STS_SUCCESS;)
        got += count;
    return bytes.substr(0, got);
}

inline EOSSTS NetTestReadStatus(COsSocket& socket, unsigned timeout)
{
    unsigned char bytes[1024];
    return socket.Read(bytes, sizeof bytes, nullptr, timeout);
}
