#define OS_UNIT "os_cosusb"

// Reads a model's <osusbopen> text: the USB configuration and the pipes.

#include <cstring>

#include "os/usb/os_cosusbimpl.h"
#include "os/xml/os_cosxml.h"

class COsUsbOpenLoader {
public:
    void SetOsUsbOpen(OsUsbOpen* open) { m_open = open; }

private:
    OS_XML_HANDLER(COsUsbOpenLoader, EnterOsusbopen);
    OS_XML_HANDLER(COsUsbOpenLoader, ExitOsusbopen);
    OS_XML_HANDLER(COsUsbOpenLoader, EnterOsusbopenConfiguration);
    OS_XML_HANDLER(COsUsbOpenLoader, EnterOsusbopenInterface);
    OS_XML_HANDLER(COsUsbOpenLoader, EnterOsusbopenAlternate);
    OS_XML_HANDLER(COsUsbOpenLoader, EnterOsusbopenPipe);
    OS_XML_HANDLER(COsUsbOpenLoader, ExitOsusbopenPipe);
    OS_XML_HANDLER(COsUsbOpenLoader, EnterOsusbopenPipeEosusbpipe);
    OS_XML_HANDLER(COsUsbOpenLoader, EnterOsusbopenPipeEndpoint);
    OS_XML_HANDLER(COsUsbOpenLoader, EnterOsusbopenPipeFlag);
    OS_XML_HANDLER(COsUsbOpenLoader, EnterOsusbopenPipeSocketport);

    OsUsbOpen* m_open = nullptr;
    size_t m_count = 0;  // pipes stored
    OsUsbOpenPipe m_pipe{};
};

namespace {

constexpr char kLoaderTemplate[] =
    "<osusbopen enter='this.EnterOsusbopen' exit='this.ExitOsusbopen'>\n"
    "\t<configuration enter='this.EnterOsusbopenConfiguration'></configuration>\n"
    "\t<interface enter='this.EnterOsusbopenInterface'></interface>\n"
    "\t<alternate enter='this.EnterOsusbopenAlternate'></alternate>\n"
    "\t<pipe enter='this.EnterOsusbopenPipe' exit='this.ExitOsusbopenPipe'>\n"
    "\t\t<eosusbpipe enter='this.EnterOsusbopenPipeEosusbpipe'></eosusbpipe>\n"
    "\t\t<endpoint enter='this.EnterOsusbopenPipeEndpoint'></endpoint>\n"
    "\t\t<flag enter='this.EnterOsusbopenPipeFlag'></flag>\n"
    "\t\t<socketport enter='this.EnterOsusbopenPipeSocketport'></socketport>\n"
    "\t</pipe>\n"
    "</osusbopen>";

// Null for an empty element, which changes nothing.
const char* LoaderContent(const OsXmlCallback* element)
{
    return element->szContent && *element->szContent ? element->szContent : nullptr;
}

EOSSTS LoaderReadByte(const OsXmlCallback* element, uint8_t& value)
{
    if (const char* const text = LoaderContent(element))
        value = static_cast<uint8_t>(atoi(text));
    return OS_STS_SUCCESS;
}

}  // namespace

EOSSTS COsUsbOpenLoader::EnterOsusbopen(OsXmlCallback* element)
{
    m_count = 0;
    return EnterOsusbopenPipe(element);
}

EOSSTS COsUsbOpenLoader::ExitOsusbopen(OsXmlCallback* element)
{
    return EnterOsusbopen(element);
}

EOSSTS COsUsbOpenLoader::EnterOsusbopenConfiguration(OsXmlCallback* element)
{
    return LoaderReadByte(element, m_open->u8Configuration);
}

EOSSTS COsUsbOpenLoader::EnterOsusbopenInterface(OsXmlCallback* element)
{
    return LoaderReadByte(element, m_open->u8Interface);
}

EOSSTS COsUsbOpenLoader::EnterOsusbopenAlternate(OsXmlCallback* element)
{
    return LoaderReadByte(element, m_open->u8Alternate);
}

EOSSTS COsUsbOpenLoader::EnterOsusbopenPipe(OsXmlCallback*)
{
    m_pipe = {};
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbOpenLoader::ExitOsusbopenPipe(OsXmlCallback*)
{
    if (m_count < std::size(m_open->aosusbopenpipe))
        m_open->aosusbopenpipe[m_count++] = m_pipe;
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbOpenLoader::EnterOsusbopenPipeEosusbpipe(OsXmlCallback* element)
{
    const char* const text = LoaderContent(element);
    if (!text)
        return OS_STS_SUCCESS;
    if (const std::optional<int32_t> pipe = OsUsbLookupValue(s_aosusblookuppipe, text))
        m_pipe.eosusbpipe = static_cast<EOSUSBPIPE>(*pipe);
    else
        OsLogError("Unrecognized pipe...<%s>", text);
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbOpenLoader::EnterOsusbopenPipeEndpoint(OsXmlCallback* element)
{
    return LoaderReadByte(element, m_pipe.u8Endpoint);
}

EOSSTS COsUsbOpenLoader::EnterOsusbopenPipeFlag(OsXmlCallback* element)
{
    const char* const text = LoaderContent(element);
    if (!text)
        return OS_STS_SUCCESS;
    if (const std::optional<int32_t> flag = OsUsbLookupValue(s_aosusblookuppipeflags, text))
        m_pipe.eosusbpipeflags = static_cast<EOSUSBPIPEFLAGS>(m_pipe.eosusbpipeflags | *flag);
    else
        OsLogError("Unrecognized pipe flag...<%s>", text);
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbOpenLoader::EnterOsusbopenPipeSocketport(OsXmlCallback* element)
{
    if (const char* const text = LoaderContent(element))
        OsUsbSetText(m_pipe.szSocketPort, text);
    return OS_STS_SUCCESS;
}

EOSSTS COsUsb::LoadOsUsbOpen(const char* a_szOsUsbOpen, OsUsbOpen* a_posusbopen)
{
    OS_USB_FORWARD("usb>>> ", OS_STS_FAIL);
    OS_USB_OPERATION(OS_STS_OFFLINE);
    return m_posusbimpl->LoadOsUsbOpen(a_szOsUsbOpen, a_posusbopen);
}

// The text is the element, or only its content.
EOSSTS COsUsbImpl::LoadOsUsbOpen(const char* text, OsUsbOpen* open)
{
    if (!text) {
        OsLogError("a_szXml is null...");
        return OS_STS_FAIL;
    }
    if (!open) {
        OsLogError("a_osusbopen is null...");
        return OS_STS_FAIL;
    }
    OsLogDebug("usb>>> LoadOsUsbOpen: <%s>", text);
    if (!m_szOsUsbOpen)
        m_szOsUsbOpen = text;

    COsUsbOpenLoader loader;
    loader.SetOsUsbOpen(open);
    COsXml xml;
    if (const EOSSTS added = xml.DispatchAddObject("this", "COsUsbOpenLoader", &loader); added != OS_STS_SUCCESS) {
        OsLogError("DispatchAddObject failed...");
        return added;
    }
    if (const EOSSTS loaded = xml.DispatchLoad(kLoaderTemplate); loaded != OS_STS_SUCCESS) {
        OsLogError("DispatchLoad failed...<%s>", kLoaderTemplate);
        return loaded;
    }
    const bool bare = strchr(text, '<') && !strstr(text, "<osusbopen");
    const std::string document = bare ? std::string("<osusbopen>") + text + "</osusbopen>" : text;
    const EOSSTS dispatched = xml.DocumentLoadAndDispatch(document.c_str(), nullptr);
    if (dispatched != OS_STS_SUCCESS)
        OsLogError("DispatchLoadAndDispatch failed...");
    return dispatched;
}
