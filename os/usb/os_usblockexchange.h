#pragma once
// The lock in the scanner itself, which holds against other computers too: a resourcelock task on the lock-out pipe,
// answered on the lock-in pipe. On the network it also connects every pipe; the scanner names their ports in its reply.

#include <chrono>
#include <string>

#include "os/usb/os_cosusbimpl.h"

// One exchange. Its thread holds m_vpvLockDevice.
class OsUsbLockExchange {
public:
    explicit OsUsbLockExchange(COsUsbImpl& transport);

    // The transport has counted the lock already; a failure takes that back.
    EOSSTS Lock(bool reconnect, OsUsbIds* reported);
    void Unlock();
    std::string GetTaskLock(int id);

private:
    // These answer OS_STS_RETRY when the scanner shall be asked again after a pause.
    EOSSTS Pass(bool reconnect, OsUsbIds* reported);
    EOSSTS Ask(std::string& reply);
    EOSSTS Refused(const std::string& status, const std::string& reply);
    EOSSTS Waking(const std::string& reply);

    EOSSTS TakePingLock();
    void ReleasePingLock();
    EOSSTS ConnectLockPipes();
    EOSSTS ConnectDataPipes();
    bool IsOurScanner(const std::string& reply, OsUsbIds* reported);
    void TakeInquiry(const std::string& reply);
    bool IsOrdinaryMode() const;
    EOSSTS Transfer(EOSUSBIOCTL operation, std::string& text, bool noreconnect, unsigned timeout = 0);
    EOSSTS ReadReply(std::string& reply, size_t size, bool noreconnect, unsigned timeout);
    unsigned AtMost(EOSUSBPIPE pipe, int ms) const;
    EOSSTS GiveUp(const char* why, EOSSTS status);
    EOSSTS StepBack(EOSSTS status);

    COsUsbImpl& m_transport;
    OsUsbPod& m_pod;
    const bool m_network;
    int m_busyLeft = 2;  // further passes
    int m_offlineLeft = 2;
    const std::chrono::steady_clock::time_point m_begin = std::chrono::steady_clock::now();
    long m_wakingCount = -1;  // as the scanner last told it
    int m_wakingStalls = 0;
    std::string m_address;  // of the scanner, once this exchange has connected to it
    std::string m_echo;
};
