#define OS_UNIT "os_cossocket"

// Shared memory, message queues and TLS aren't built yet: such channels are refused, and a connection that may be plain
// stays plain.

#include "os/core/os_habits.h"
#include "os/net/os_cossocketimpl.h"

namespace {

EOSSTS SocketUnsupported(EOSSOCKETTYPE type)
{
    OsLogSerious("Unsupported...%d", type);
    return OS_STS_FAIL;
}

}  // namespace

EOSSTS COsSocketImpl::LocalCreate(const char*)
{
    return SocketUnsupported(m_esockettype);
}

EOSSTS COsSocketImpl::LocalAccept(unsigned, COsThread*)
{
    return SocketUnsupported(m_esockettype);
}

EOSSTS COsSocketImpl::LocalConnect(const char*, const char*, unsigned long, int)
{
    return SocketUnsupported(m_esockettype);
}

EOSSTS COsSocketImpl::LocalRead(unsigned char*, size_t, size_t*, unsigned)
{
    return SocketUnsupported(m_esockettype);
}

EOSSTS COsSocketImpl::LocalWrite(const unsigned char*, size_t, size_t*, bool)
{
    return SocketUnsupported(m_esockettype);
}

EOSSTS COsSocketImpl::LocalGetAddress(char*, size_t, char*, size_t)
{
    return SocketUnsupported(m_esockettype);
}

void COsSocketImpl::LocalCancel() {}

void COsSocketImpl::LocalClose() {}

EOSSTS COsSocketImpl::ConnectTls(EOSSOCKETTLS tls)
{
    return tls == OS_SOCKETTLS_ON ? OS_STS_FAIL : OS_STS_SUCCESS;
}

bool COsSocketImpl::TlsHasData()
{
    return false;
}

int COsSocketImpl::TlsRead(unsigned char*, size_t)
{
    return -1;
}

int COsSocketImpl::TlsWrite(const unsigned char*, size_t)
{
    return -1;
}

void COsSocketImpl::TlsClose() {}

void OsSocketCleanupStatic() {}
