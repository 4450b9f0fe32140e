#pragma once
// The IPv4 address of a scanner's name: from the service's list of network scanners, else from the name server. The
// system's list of hosts isn't asked; COsSocket::GetIPv4 does that.

#include <arpa/nameser.h>

#include <cstddef>
#include <memory>

#include "os/core/os_def.h"

struct OsResolverLibrary;

// One thread at a time; there may be several objects.
class COsDnsResolver {
public:
    explicit COsDnsResolver(bool* opened);  // false without the system's resolver library
    ~COsDnsResolver();
    COsDnsResolver(const COsDnsResolver&) = delete;
    COsDnsResolver& operator=(const COsDnsResolver&) = delete;

    // A dotted address comes back as it is. The output is empty after a failure.
    EOSSTS QueryA(const char* name, char* address, size_t size);
    // The same; without the library, what COsSocket::GetIPv4 finds.
    EOSSTS LookUp(const char* name, char* address, size_t size);
    // That with a resolver of its own.
    static EOSSTS DnsLookup(const char* name, char* address, size_t size);
    // Whether the text is an IPv4 address, written as the system writes it.
    static bool IsDottedAddress(const char* text);

    // The library's parser of messages. Without it the first two give 0, the others -1.
    unsigned NsGet16(const unsigned char* source);
    unsigned long NsGet32(const unsigned char* source);
    int NsInitParse(const unsigned char* message, int length, ns_msg* parsed);
    int NsNameUncompress(const unsigned char* message, const unsigned char* end, const unsigned char* source, char* name,
                         size_t size);
    int NsParserr(ns_msg* parsed, ns_sect section, int index, ns_rr* record);

    static void COsDnsResolverCleanupStatic();

private:
    std::unique_ptr<OsResolverLibrary> m_library;
};

// While one exists, this copy of the framework asks no name server: look-ups fail at once, also those under way. For whoever
// waits for threads that may be asking one, as a silent server holds them for many seconds.
class OsLookUpsOff {
public:
    OsLookUpsOff();
    ~OsLookUpsOff();
    OsLookUpsOff(const OsLookUpsOff&) = delete;
    OsLookUpsOff& operator=(const OsLookUpsOff&) = delete;
};
