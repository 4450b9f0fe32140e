#define OS_UNIT "os_cosxml"
// The public face: tests the arguments' presence and forwards.

#include "os/xml/os_cosxml.h"

#include <algorithm>
#include <cstring>

#include "os/config/os_coscfg.h"
#include "os/xml/os_cosxmlimpl.h"

namespace {

size_t XmlLength(int length)
{
    return static_cast<size_t>(std::max(length, 0));
}

}  // namespace

COsXml::COsXml() : m_posxmlimpl(OsNew<COsXmlImpl>(this)) {}

COsXml::~COsXml()
{
    OsDelete(m_posxmlimpl);
}

EOSSTS COsXml::DocumentLoad(const char* a_szDocument)
{
    XML_FORWARD(OS_STS_FAIL);
    return m_posxmlimpl->DocumentLoad(a_szDocument, a_szDocument ? strlen(a_szDocument) : 0);
}

EOSSTS COsXml::DocumentLoad(const char* a_szDocument, int a_lDocumentLength)
{
    XML_FORWARD(OS_STS_FAIL);
    return m_posxmlimpl->DocumentLoad(a_szDocument, XmlLength(a_lDocumentLength));
}

EOSSTS COsXml::DocumentFree()
{
    XML_FORWARD(OS_STS_FAIL);
    m_posxmlimpl->DocumentFree();
    return OS_STS_SUCCESS;
}

int COsXml::DocumentGetState()
{
    XML_FORWARD(OS_STS_FAIL);
    return m_posxmlimpl->m_eState;
}

EOSSTS COsXml::DocumentSetStateSkip()
{
    XML_FORWARD(OS_STS_FAIL);
    if (m_posxmlimpl->m_eState != OS_XML_DOCUMENTSTATE_FREE)
        OsLogError("Setting to skip something that wasn't free...");
    m_posxmlimpl->m_eState = OS_XML_DOCUMENTSTATE_SKIP;
    return OS_STS_SUCCESS;
}

int COsXml::GetAtomsInuse()
{
    XML_FORWARD(0);
    return m_posxmlimpl->m_table.lInUse;
}

int COsXml::SetAtomIncrement(int a_lIncrement)
{
    XML_FORWARD(0);
    return std::exchange(m_posxmlimpl->m_lIncrement, a_lIncrement > 255 ? a_lIncrement : m_posxmlimpl->m_lIncrement);
}

int COsXml::SetDispatchAtomIncrement(int a_lIncrement)
{
    XML_FORWARD(0);
    return std::exchange(m_posxmlimpl->m_lDispatchIncrement,
                         a_lIncrement > 255 ? a_lIncrement : m_posxmlimpl->m_lDispatchIncrement);
}

char* COsXml::GetData()
{
    XML_FORWARD(nullptr);
    return m_posxmlimpl->GetData();
}

void COsXml::Dump()
{
    XML_FORWARD();
    m_posxmlimpl->Dump();
}

EOSSTS COsXml::NodeRewind()
{
    XML_FORWARD(OS_STS_FAIL);
    return m_posxmlimpl->NodeRewind();
}

EOSSTS COsXml::NodeChild()
{
    XML_FORWARD(OS_STS_FAIL);
    return m_posxmlimpl->NodeChild();
}

EOSSTS COsXml::NodeSibling()
{
    XML_FORWARD(OS_STS_FAIL);
    return m_posxmlimpl->NodeSibling();
}

EOSSTS COsXml::NodePush()
{
    XML_FORWARD(OS_STS_FAIL);
    return m_posxmlimpl->NodePush();
}

EOSSTS COsXml::NodePop()
{
    XML_FORWARD(OS_STS_FAIL);
    return m_posxmlimpl->NodePop();
}

int COsXml::NodeGetDepth()
{
    XML_FORWARD(-1);
    return m_posxmlimpl->NodeGetDepth();
}

EOSSTS COsXml::NodeGetName(char* a_szName, int a_lName)
{
    XML_FORWARD(OS_STS_FAIL);
    return m_posxmlimpl->NodeGetName(a_szName, a_lName);
}

EOSSTS COsXml::NodeGetContent(char* a_szContent, int a_lContent, bool a_blKeepCdata)
{
    XML_FORWARD(OS_STS_FAIL);
    return m_posxmlimpl->NodeGetContent(a_szContent, a_lContent, a_blKeepCdata);
}

EOSSTS COsXml::NodeGetContentLocation(int* a_plOffset, int* a_plSize)
{
    XML_FORWARD(OS_STS_FAIL);
    return m_posxmlimpl->NodeGetContentLocation(a_plOffset, a_plSize);
}

EOSSTS COsXml::NodeGetProperty(const char* a_szProperty, char* a_szValue, int a_lValue)
{
    XML_FORWARD(OS_STS_FAIL);
    return m_posxmlimpl->NodeGetProperty(a_szProperty, a_szValue, a_lValue);
}

OsXmlProperty* COsXml::NodeGetProperty()
{
    XML_FORWARD(nullptr);
    return m_posxmlimpl->NodeGetProperty();
}

EOSSTS COsXml::DocumentGetProperty(const char* a_szProperty, char* a_szValue, int a_lValue)
{
    XML_FORWARD(OS_STS_FAIL);
    return m_posxmlimpl->DocumentGetProperty(a_szProperty, a_szValue, a_lValue);
}

OsXmlProperty* COsXml::DocumentGetProperty()
{
    XML_FORWARD(nullptr);
    return m_posxmlimpl->DocumentGetProperty();
}

int COsXml::GetTaskPropertyLong(const char* a_szProperty, int a_lIndex)
{
    XML_FORWARD(-999);
    return m_posxmlimpl->GetTaskPropertyLong(a_szProperty, a_lIndex);
}

EOSSTS COsXml::DispatchAddObject(const char* a_szObjectName, const char* a_szClassName, void* a_pvDispatchObj)
{
    XML_FORWARD(OS_STS_FAIL);
    return m_posxmlimpl->DispatchAddObject(a_szObjectName, a_szClassName, a_pvDispatchObj);
}

EOSSTS COsXml::DispatchLoad(const char* a_szTemplate)
{
    return DispatchLoad(a_szTemplate, COsCfg::GetHmodule());
}

EOSSTS COsXml::DispatchLoad(const char* a_szTemplate, int a_lTemplateLength)
{
    return DispatchLoad(a_szTemplate, a_lTemplateLength, COsCfg::GetHmodule());
}

EOSSTS COsXml::DispatchLoad(const char* a_szTemplate, void* a_pvModule)
{
    XML_FORWARD(OS_STS_FAIL);
    if (!a_szTemplate) {
        OsLogSerious("a_szTemplate is null...");
        return OS_STS_FAIL;
    }
    return m_posxmlimpl->DispatchLoad(a_szTemplate, strlen(a_szTemplate), a_pvModule);
}

EOSSTS COsXml::DispatchLoad(const char* a_szTemplate, int a_lTemplateLength, void* a_pvModule)
{
    XML_FORWARD(OS_STS_FAIL);
    if (!a_szTemplate) {
        OsLogSerious("a_szTemplate is NULL...");
        return OS_STS_FAIL;
    }
    return m_posxmlimpl->DispatchLoad(a_szTemplate, XmlLength(a_lTemplateLength), a_pvModule);
}

EOSSTS COsXml::Dispatch(void* a_pvArg)
{
    XML_FORWARD(OS_STS_FAIL);
    return m_posxmlimpl->Dispatch(a_pvArg);
}

EOSSTS COsXml::DocumentLoadAndDispatch(const char* a_szDocument, void* a_pvArg)
{
    XML_FORWARD(OS_STS_FAIL);
    return m_posxmlimpl->DocumentLoadAndDispatch(a_szDocument, a_szDocument ? strlen(a_szDocument) : 0, a_pvArg);
}

EOSSTS COsXml::DocumentLoadAndDispatch(const char* a_szDocument, int a_lDocumentLength, void* a_pvArg)
{
    XML_FORWARD(OS_STS_FAIL);
    return m_posxmlimpl->DocumentLoadAndDispatch(a_szDocument, XmlLength(a_lDocumentLength), a_pvArg);
}

EOSSTS COsXml::DispatchFree()
{
    XML_FORWARD(OS_STS_FAIL);
    m_posxmlimpl->DispatchFree();
    return OS_STS_SUCCESS;
}
