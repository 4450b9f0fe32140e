#define OS_UNIT "trx_cdata"

#include "apps/tarnix/trx_document.h"

#include "apps/common/app_program.h"
#include "os/core/os_habits.h"

int TrxLoadResource(const char* name, COsXml& xml)
{
    constexpr int kNodeIncrement = 16384;
    std::string text;
    if (!AppReadResource(name, text)) {
        OsLogSerious("Error finding %s resource...", name);
        return kAppFailed;
    }
    xml.SetAtomIncrement(kNodeIncrement);
    if (const EOSSTS status = xml.DocumentLoad(text.c_str())) {
        OsLogError("DocumentLoad failed %d", status);
        return kAppFailed;
    }
    return kAppSuccess;
}

bool TrxForEachChild(COsXml& xml, const std::function<bool(const std::string& name)>& visit)
{
    xml.NodePush();
    const bool any = xml.NodeChild() == OS_STS_SUCCESS;
    for (bool more = any; more;) {
        char name[64] = "";
        xml.NodeGetName(name, sizeof name);
        more = visit(name) && xml.NodeSibling() == OS_STS_SUCCESS;
    }
    xml.NodePop();
    return any;
}

std::string TrxContent(COsXml& xml)
{
    int offset = 0;
    int size = 0;
    xml.NodeGetContentLocation(&offset, &size);
    std::string text(static_cast<size_t>(size) + 1, '\0');
    xml.NodeGetContent(text.data(), size + 1);
    return text.c_str();
}

std::string TrxAttribute(COsXml& xml, const char* name)
{
    char value[512] = "";
    xml.NodeGetProperty(name, value, sizeof value);
    return value;
}
