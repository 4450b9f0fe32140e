#define OS_UNIT "os_cosusb"
// What depends on the computer: the USB library, and how a device is reset when it is opened. The environment, the
// settings and the rules of the model's device configuration have their say.

#include <algorithm>
#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_library.h"
#include "os/usb/os_cosusbimpl.h"
#include "os/usb/ports/os_clibusb.h"

namespace {

// A value from this one on stands before the rules.
constexpr int kRuleOverride = 10;

// Their USB controllers need the interface claimed twice.
constexpr const char* kRuleResetProcessors[] = {"ZHAOXIN", "Phytium,FT-D3000", "Hygon C86"};

bool RuleFactHas(EOSCFGINFO item, const char* text)
{
    const char* const fact = COsCfg::InfoGetString(item, 0, /*log=*/false);
    return fact && COsString::StrIstr(fact, text);
}

struct RuleCondition {
    const char* element;
    bool (*holds)(const char* text);
};
constexpr RuleCondition kRuleConditions[] = {
    {"platform", [](const char* text) { return OsCfgIsSame(text, "linux"); }},
    {"os", [](const char* text) { return RuleFactHas(OS_CFGINFO_OS_NAMESTRING, text); }},
    {"modelstring", [](const char* text) { return RuleFactHas(OS_CFGINFO_CPU_MODELSTRING, text); }},
    {"bits", [](const char* text) { return OsCfgIsSame(text, "64"); }},
    {"vendor",
     [](const char* text) {
         return RuleFactHas(OS_CFGINFO_CPU_VENDORSTRING, text) || RuleFactHas(OS_CFGINFO_CPU_VENDORNAMESTRING, text);
     }},
};

std::string RuleDeviceConfig()
{
    const OsPtr<char> text(COsUsb::DeviceConfig(nullptr, /*whql=*/false));
    return text ? text.get() : "";
}

std::string RuleVariable(const char* name)
{
    char value[1024] = "";
    COsCfg::GetEnv(name, "", sizeof value, value);
    return value;
}

bool RuleHolds(const char* asker, std::string_view rule)
{
    return std::ranges::all_of(kRuleConditions, [&](const RuleCondition& condition) {
        const std::string text = OsUsbElement(rule, condition.element);
        if (text.empty())
            return true;
        if (!condition.holds(text.c_str()))
            return false;
        OsLogDebug("%s: %s match...<%s>", asker, condition.element, text.c_str());
        return true;
    });
}

// The value of the first <name> that holds for this computer, in a configuration that has <names>.
std::optional<std::string> RuleValue(const char* asker, const std::string& config, const std::string& name)
{
    if (!OsUsbHas(config, "<" + name + "s>"))
        return std::nullopt;
    for (const std::string_view rule : OsUsbElements(config, name))
        if (RuleHolds(asker, rule))
            return OsUsbElement(rule, "value");
    return std::nullopt;
}

bool RuleUseLibusb(bool use, const char* reason)
{
    OsLogDebug("UseLibusb: <%s> (%s)", use ? "true" : "false", reason);
    return use;
}

bool RuleReclaim(bool reclaim, const char* reason)
{
    OsLogDebug("usb>>> openusbreset: %s %d", reason, reclaim);
    return reclaim;
}

}  // namespace

bool CLibusb::UseLibusb()
{
    if (std::ranges::none_of(kLibraryNames,
                             [](const char* name) { return COsFile::Exists(OsLibrary::InSystemFolder(name).c_str()); }))
        return RuleUseLibusb(false, "no file");
    if (const std::string variable = RuleVariable("ZOR_USELIBUSB"); !variable.empty())
        return RuleUseLibusb(atoi(variable.c_str()) != 0, "env");
    if (const char* const setting = OsCfgSetting(OS_CFGTAG_FORCEUSELIBUSB); *setting)
        return RuleUseLibusb(atoi(setting) != 0, "const");
    if (std::string_view(OsCfgSetting(OS_CFGTAG_APPLICATION)).ends_with("velmond"))
        return RuleUseLibusb(true, "velmond");

    const std::string config = RuleDeviceConfig();
    if (config.empty())
        return RuleUseLibusb(false, "no deviceconfig");
    if (!OsUsbHas(config, "<uselibusbs>"))
        return RuleUseLibusb(false, "no uselibusb");
    const std::optional<std::string> value = RuleValue("UseLibusb", config, "uselibusb");
    if (!value)
        return RuleUseLibusb(false, "no match");
    OsLogDebug("UseLibusb: <%s> (matched)", value->c_str());
    return OsCfgIsSame(*value, "true");
}

int COsUsbImpl::ForceUsbReset()
{
    const std::string variable = RuleVariable("ZOR_FORCEUSBRESET");
    const int setting = OsCfgNumber(OS_CFGTAG_FORCEUSBRESET);
    for (const int value : {atoi(variable.c_str()), setting}) {
        if (value >= kRuleOverride) {
            OsLogDebug("ForceUsbReset: using value...<%d>", value - kRuleOverride);
            return value - kRuleOverride;
        }
    }
    if (const std::optional<std::string> value = RuleValue("ForceUsbReset", RuleDeviceConfig(), "usbreset")) {
        OsLogDebug("ForceUsbReset: using value...<%s>", value->c_str());
        return atoi(value->c_str());
    }
    return variable.empty() ? setting : atoi(variable.c_str());
}

bool COsUsbImpl::ForceOpenusbReset(bool* reset)
{
    const std::optional<std::string> value = RuleValue("ForceOpenusbReset", RuleDeviceConfig(), "openusbreset");
    if (!value)
        return false;
    OsLogDebug("ForceOpenusbReset: using value...<%s>", value->c_str());
    *reset = OsCfgIsSame(*value, "true");
    return true;
}

bool COsUsbImpl::WantsReclaim(const OsUsbOpen& open)
{
    if (const std::string variable = RuleVariable("ZOR_OPENUSBRESET"); !variable.empty())
        return RuleReclaim(atoi(variable.c_str()) != 0, "getenv");
    const int setting = OsCfgNumber(OS_CFGTAG_FORCEOPENUSBRESET);
    if (setting == 0 || setting > 1)
        return RuleReclaim(setting != 0, "const.ini value:");
    if (bool ruled = false; ForceOpenusbReset(&ruled))
        return RuleReclaim(ruled, "deviceconfig:");
    if (setting < 0)
        return false;
    const bool flagged = open.aosusbopenpipe[OS_USBPIPE_BULKIN].eosusbpipeflags & OS_USBPIPEFLAGS_OPENUSBRESET;
    const auto ours = [](const char* processor) { return RuleFactHas(OS_CFGINFO_CPU_MODELSTRING, processor); };
    return RuleReclaim(flagged || std::ranges::any_of(kRuleResetProcessors, ours), "flag and processor checks:");
}
