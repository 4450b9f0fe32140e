// Passes a message to a separate helper program and waits for its answer. The texts are gathered
// into a small XML document, encoded as base64 so that it travels as one command-line argument,
// and the helper's exit code becomes the result. A missing label or helper, a failed encoding and
// a failed start each give -1 without waiting.
#define OS_UNIT "os_coslocale"

#include <cstdarg>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_coslocale.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_cosfile.h"

int COsLocale::ShowMessage(const char* a_szCaption, const char* a_szLabel, const char* a_szButtons,
                           const char* a_szDefaultButton, const char* a_szIcon, ...)
{
    if (!a_szLabel || !*a_szLabel) {
        OsLogError("must provide a label...");
        return -1;
    }
    char program[512] = "";
    COsCfg::GetPath(program, sizeof program, OS_PATH_READABLE_FILE_VECFGMGREXE);
    if (!COsFile::Exists(program, OS_FILEREDIRECTION_OFF)) {
        OsLogError("file not found...<%s>", program);
        return -1;
    }

    const auto text = [](const char* value) { return std::string(value ? value : ""); };
    std::string message = "<showmsg>\n\t<caption><![CDATA[" + text(a_szCaption) + "]]></caption>\n\t<label>" + a_szLabel +
                          "</label>\n\t<buttons>" + text(a_szButtons) + "</buttons>\n\t<defaultbutton>" +
                          text(a_szDefaultButton) + "</defaultbutton>\n\t<icon>" + text(a_szIcon) + "</icon>\n";
    va_list args;
    va_start(args, a_szIcon);
    // The variable arguments are C strings and must end with a null pointer, even when there are
    // none; the first becomes arg1, the second arg2.
    for (int number = 1; const char* const value = va_arg(args, const char*); ++number) {
        const std::string tag = "arg" + std::to_string(number) + ">";
        message += "\t<" + tag + "<![CDATA[" + value + "]]></" + tag + "\n";
    }
    va_end(args);
    message += "</showmsg>";

    // Base64 makes four characters of three bytes, so 300 bytes need 400 and get 608 here. The
    // zero fill ends the text for c_str().
    std::string encoded(message.size() * 2 + 8, '\0');
    int length = 0;
    COsMem::ConvertToBase64(encoded.data(), static_cast<int>(encoded.size()), &length, message.data(),
                            static_cast<int>(message.size()), false);
    if (length <= 0) {
        OsLogError("OsMemConvertToBase64 failed...");
        return -1;
    }

    COsThread helper;
    constexpr int kFlags = 0x1220;  // OS_SPAWNFLAGS_ALTSEARCH; the other bits mean something elsewhere
    if (const EOSSTS sts = helper.Spawn(kFlags, program, program, "-smb64", encoded.c_str(), nullptr)) {
        OsLogError("Spawn failed...%d", sts);
        return -1;
    }
    helper.SpawnWait(-1);
    return helper.SpawnExitCode();
}
