#define OS_UNIT "os_cosstring"
// Lengths, numbers, names of statuses, versions, identifiers, duplicates.

#include <unistd.h>

#include <algorithm>
#include <array>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg_text.h"
#include "os/core/os_costime.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

namespace {

// The value of each hexadecimal digit; 255 for any other byte.
constexpr std::array<uint8_t, 256> s_szHex = [] {
    std::array<uint8_t, 256> table{};
    table.fill(255);
    for (int digit = 0; digit < 10; ++digit)
        table['0' + digit] = static_cast<uint8_t>(digit);
    for (int digit = 10; digit < 16; ++digit)
        table['a' + digit - 10] = table['A' + digit - 10] = static_cast<uint8_t>(digit);
    return table;
}();

constexpr uint8_t ConvertHexDigit(char character)
{
    return s_szHex[static_cast<uint8_t>(character)];
}

template <class Number>
Number ConvertFromHex(const char* text, int digits = INT_MAX)
{
    Number number = 0;
    if (!text)
        return number;
    if (text[0] == '0' && (text[1] == 'x' || text[1] == 'X'))
        text += 2;
    for (; digits > 0; --digits, ++text) {
        const uint8_t digit = ConvertHexDigit(*text);
        if (digit > 15)
            break;
        number = static_cast<Number>(number << 4 | digit);
    }
    return number;
}

// The bytes of the character at the start of the text; 0 when they are no UTF-8.
int ConvertUtf8Length(const unsigned char* text)
{
    const auto follows = [text](int at) { return (text[at] & 0xC0) == 0x80; };
    if (text[0] < 0x80)
        return 1;
    if (text[0] >= 0xC2 && text[0] < 0xE0)
        return follows(1) ? 2 : 0;
    if (text[0] >= 0xE0 && text[0] < 0xF0)
        return follows(1) && (text[0] > 0xE0 || text[1] >= 0xA0) && follows(2) ? 3 : 0;
    if (text[0] >= 0xF0 && text[0] < 0xF5)
        return follows(1) && (text[0] > 0xF0 || text[1] >= 0x90) && follows(2) && follows(3) ? 4 : 0;
    return 0;
}

struct ConvertStatusName {
    int status;
    const char* name;
};
#define OS_STATUS_NAME(name) {name, #name}
constexpr ConvertStatusName kConvertStatusNames[] = {
    OS_STATUS_NAME(OS_STS_SUCCESS),
    OS_STATUS_NAME(OS_STS_FAIL),
    OS_STATUS_NAME(OS_STS_LOWMEMORY),
    OS_STATUS_NAME(OS_STS_BADARG),
    OS_STATUS_NAME(OS_STS_BUSY),
    OS_STATUS_NAME(OS_STS_TIMEOUT),
    OS_STATUS_NAME(OS_STS_ENDOFLIST),
    OS_STATUS_NAME(OS_STS_OFFLINE),
    OS_STATUS_NAME(OS_STS_CANCEL),
    OS_STATUS_NAME(OS_STS_LOCKED),
    OS_STATUS_NAME(OS_STS_UNLOCKED),
    OS_STATUS_NAME(OS_STS_NOTCOMPLETE),
    OS_STATUS_NAME(OS_STS_RETRY),
    OS_STATUS_NAME(OS_STS_PROCESSEXITED),
    OS_STATUS_NAME(OS_STS_NODATA),
    OS_STATUS_NAME(OS_STS_ECDOCUSTOMLEARNFAIL),
    OS_STATUS_NAME(OS_STS_NOTOWNER),
    OS_STATUS_NAME(OS_STS_UPDATE),
    OS_STATUS_NAME(OS_STS_BADXML),
    OS_STATUS_NAME(OS_STS_CRITICALERROR),
    OS_STATUS_NAME(OS_STS_FILE_NOTFOUND),
    OS_STATUS_NAME(OS_STS_FILE_ACCESSDENIED),
    OS_STATUS_NAME(OS_STS_FILE_CREATEFAILED),
    OS_STATUS_NAME(OS_STS_FILE_INUSE),
    OS_STATUS_NAME(OS_STS_FILE_ALREADYEXISTS),
    OS_STATUS_NAME(OS_STS_CALLBACK_CONTINUE),
    OS_STATUS_NAME(OS_STS_CALLBACK_STOP),
};
#undef OS_STATUS_NAME

constexpr char kGuidGenerator[] = "/usr/bin/uuidgen";
constexpr int kGuidLength = 36;

// An identifier's text from the system's generator; empty when it yields nothing.
void ConvertRunGuidGenerator(char (&text)[65])
{
    const OsCancelOff whole;
    memset(text, 0, sizeof(text));
    const char* const command[] = {kGuidGenerator, nullptr};
    OsCfgReadProgram(command, text, sizeof(text), /*errors=*/false);
    text[strcspn(text, "\n")] = 0;
}

// Without the generator, time and chance must do.
void ConvertMakeGuid(char (&text)[65])
{
    OsTimeRecord now{};
    COsTime::GetSystemTime(&now);
    uint32_t random[2] = {};
    if (getentropy(random, sizeof(random)) != 0)
        return;
    COsString::SStrPrintf(text, sizeof(text), "%08x-%04d-%02d%02d-%02d%02d-%02d%010x", random[1], now.year, now.month,
                          now.day, now.hour, now.minute, now.second, random[0]);
}

}  // namespace

// ---- Lengths and numbers ----

int COsString::SStrLen(const char* a_szText, size_t a_sizetMax)
{
    if (!a_szText)
        return -1;
    const size_t length = strnlen(a_szText, a_sizetMax);
    if (length == a_sizetMax) {
        OsLogSerious("SStrLen failed...<%16.*s>", static_cast<int>(std::min<size_t>(a_sizetMax, 16)), a_szText);
        return -1;
    }
    return static_cast<int>(length);
}

// Counts by UTF-8 itself and not by the C library's locale: a host program that never set one would make every name
// with an accent count as empty.
int COsString::SUtf8Len(const char* a_szText)
{
    int count = 0;
    for (const char* text = a_szText; text && *text; ++count) {
        const int length = ConvertUtf8Length(reinterpret_cast<const unsigned char*>(text));
        if (!length) {
            OsLogSerious("MultiByteToWideChar failed <%s>", a_szText);
            return 0;
        }
        text += length;
    }
    return count;
}

bool COsString::IsNum(const char* a_szText)
{
    return a_szText && !a_szText[strspn(a_szText, "0123456789")];
}

uint32_t COsString::StrToFastHex(const char* a_szText)
{
    return ConvertFromHex<uint32_t>(a_szText);
}

uint64_t COsString::StrToFastHex64(const char* a_szText)
{
    return ConvertFromHex<uint64_t>(a_szText);
}

intptr_t COsString::StrToFastHexIntPtr(const char* a_szText)
{
    return static_cast<intptr_t>(ConvertFromHex<uintptr_t>(a_szText));
}

uint32_t COsString::StrToHex(const char* a_szText, int a_iDigits)
{
    return ConvertFromHex<uint32_t>(a_szText, a_iDigits);
}

intptr_t COsString::StrToHexIntPtr(const char* a_szText, int a_iDigits)
{
    return static_cast<intptr_t>(ConvertFromHex<uintptr_t>(a_szText, a_iDigits));
}

char* COsString::SStrFromNum(int a_iNumber, char* a_szDst, size_t a_sizetDst, int a_iRadix)
{
    if (!a_szDst || !a_sizetDst) {
        OsLogSerious("SStrFromNum failed...%p %u", a_szDst, static_cast<unsigned>(a_sizetDst));
        return nullptr;
    }
    if (a_iRadix == 10) {
        SStrPrintf(a_szDst, a_sizetDst, "%d", a_iNumber);
    } else if (a_iRadix == 16) {
        SStrPrintf(a_szDst, a_sizetDst, "%x", static_cast<unsigned>(a_iNumber));
    } else {
        OsLogSerious("SStrFromNum failed (must be 10 or 16)...<%.*s>", static_cast<int>(a_sizetDst), a_szDst);
        SStrCpy(a_szDst, a_sizetDst, "@@@");
    }
    return a_szDst;
}

char* COsString::SStrFromNum64(long long a_llNumber, char* a_szDst, size_t a_sizetDst, int a_iRadix)
{
    if (!a_szDst || !a_sizetDst) {
        OsLogSerious("SStrFromNum64 failed...%p %u", a_szDst, static_cast<unsigned>(a_sizetDst));
        return nullptr;
    }
    if (a_iRadix == 10) {
        SStrPrintf(a_szDst, a_sizetDst, "%lld", a_llNumber);
    } else if (a_iRadix == 16) {
        SStrPrintf(a_szDst, a_sizetDst, "%llx", static_cast<unsigned long long>(a_llNumber));
    } else {
        OsLogSerious("SStrFromNum failed (must be 10 or 16)...<%.*s>", static_cast<int>(a_sizetDst), a_szDst);
        SStrCpy(a_szDst, a_sizetDst, "@@@");
    }
    return a_szDst;
}

char* COsString::SMbsFromNum(int a_iNumber, char* a_szDst, size_t a_sizetDst, int a_iRadix)
{
    return SStrFromNum(a_iNumber, a_szDst, a_sizetDst, a_iRadix);
}

int COsString::PtrToStr(char* a_szDst, size_t a_sizetDst, const void* a_pvValue)
{
    if (!a_szDst || !a_sizetDst) {
        OsLogSerious("PtrToStr failed...%p %u", a_szDst, static_cast<unsigned>(a_sizetDst));
        return 0;
    }
    if (a_sizetDst <= 16) {
        *a_szDst = 0;
        OsLogSerious("a_lValueSizeInBytes too small...");
        return 0;
    }
    return SStrPrintf(a_szDst, a_sizetDst, "%016llx", reinterpret_cast<unsigned long long>(a_pvValue));
}

// ---- Status ----

const char* COsString::StrFromOsSts(int a_eossts)
{
    for (const ConvertStatusName& row : kConvertStatusNames)
        if (row.status == a_eossts)
            return row.name;
    thread_local char s_szError[32];
    SStrPrintf(s_szError, sizeof(s_szError), "unrecognized error...%d", a_eossts);
    return s_szError;
}

// ---- Versions ----

EOSSTS COsString::StrConvertVersionToFields(const char* a_szVersion, int* a_piMajor, int* a_piMinor, int* a_piThird,
                                            int* a_piFourth)
{
    if (!a_szVersion || !a_piMajor || !a_piMinor || !a_piThird || !a_piFourth) {
        OsLogError("invalid argument");
        return OS_STS_FAIL;
    }
    int* const fields[4] = {a_piMajor, a_piMinor, a_piThird, a_piFourth};
    for (int* field : fields)
        *field = 0;

    if (strlen(a_szVersion) == 8 && IsNum(a_szVersion)) {
        for (int at = 0; at < 4; ++at)
            *fields[at] = (a_szVersion[2 * at] - '0') * 10 + a_szVersion[2 * at + 1] - '0';
        return OS_STS_SUCCESS;
    }
    if (a_szVersion[strspn(a_szVersion, "0123456789.")]) {
        OsLogDebug("Non-numeric version...<%s>", a_szVersion);
        return OS_STS_BADARG;
    }
    if (std::count(a_szVersion, a_szVersion + strlen(a_szVersion), '.') > 3) {
        OsLogDebug("More than 4 version fields...<%s>", a_szVersion);
        return OS_STS_BADARG;
    }
    const char* text = a_szVersion;
    for (int* field : fields) {
        *field = *text == '.' ? 0 : static_cast<int>(std::min<long>(strtol(text, nullptr, 10), INT_MAX));
        text = strchr(text, '.');
        if (!text)
            break;
        ++text;
    }
    return OS_STS_SUCCESS;
}

int COsString::StrConvertVersionFromFields(char* a_szDst, size_t a_sizetDst, bool a_blDotted, int a_iMajor, int a_iMinor,
                                           int a_iThird, int a_iFourth)
{
    if (!a_blDotted)
        return SStrPrintf(a_szDst, a_sizetDst, "%02d%02d%02d%02d", a_iMajor, a_iMinor, a_iThird, a_iFourth);
    if (a_iFourth)
        return SStrPrintf(a_szDst, a_sizetDst, "%d.%d.%d.%d", a_iMajor, a_iMinor, a_iThird, a_iFourth);
    if (a_iThird)
        return SStrPrintf(a_szDst, a_sizetDst, "%d.%d.%d", a_iMajor, a_iMinor, a_iThird);
    return SStrPrintf(a_szDst, a_sizetDst, "%d.%d", a_iMajor, a_iMinor);
}

int COsString::StrConvertVersion(char* a_szDst, size_t a_sizetDst, bool a_blDotted, const char* a_szVersion)
{
    int fields[4] = {};
    if (StrConvertVersionToFields(a_szVersion, &fields[0], &fields[1], &fields[2], &fields[3]) == OS_STS_SUCCESS)
        return StrConvertVersionFromFields(a_szDst, a_sizetDst, a_blDotted, fields[0], fields[1], fields[2], fields[3]);
    if (a_blDotted)
        return SStrCpy(a_szDst, a_sizetDst, a_szVersion) ? static_cast<int>(strlen(a_szDst)) : -1;
    OsLogError("version not supported, use v0...<%s>", a_szVersion ? a_szVersion : "");
    return SStrPrintf(a_szDst, a_sizetDst, "00000000");
}

// ---- Identifiers ----

bool COsString::StrFromGuid(char* a_szDst, size_t a_sizetDst, const GUID* a_pguid, bool a_blBraces)
{
    if (!a_szDst || !a_sizetDst || !a_pguid) {
        OsLogSerious("null argument...");
        return false;
    }
    const uint8_t* const rest = a_pguid->Data4;
    return SStrPrintf(a_szDst, a_sizetDst, "%s%08x-%04x-%04x-%02x%02x-%02x%02x%02x%02x%02x%02x%s", a_blBraces ? "{" : "",
                      static_cast<uint32_t>(a_pguid->Data1), a_pguid->Data2, a_pguid->Data3, rest[0], rest[1], rest[2],
                      rest[3], rest[4], rest[5], rest[6], rest[7], a_blBraces ? "}" : "") > 0;
}

bool COsString::StrToGuid(GUID* a_pguid, const char* a_szText, bool a_blBraces)
{
    if (!a_pguid || !a_szText) {
        OsLogSerious("null argument...");
        return false;
    }
    *a_pguid = GUID{};

    const char* const text = a_szText + (a_blBraces ? 1 : 0);
    const size_t length = kGuidLength + (a_blBraces ? 2 : 0);
    const auto isDash = [](int at) { return at == 8 || at == 13 || at == 18 || at == 23; };
    bool shaped = strlen(a_szText) == length && (!a_blBraces || (a_szText[0] == '{' && a_szText[length - 1] == '}'));
    for (int at = 0; shaped && at < kGuidLength; ++at)
        shaped = !isDash(at) || text[at] == '-';
    if (!shaped) {
        if (a_blBraces)
            OsLogDebug("invalid guid, not 38 characters...<%s>", a_szText);
        else
            OsLogDebug("invalid guid, not 36 characters...<%s>", a_szText);
        return false;
    }
    for (int at = 0; at < kGuidLength; ++at) {
        if (!isDash(at) && ConvertHexDigit(text[at]) > 15) {
            OsLogDebug("invalid guid at %d...<%s>", at + static_cast<int>(text - a_szText), a_szText);
            return false;
        }
    }

    a_pguid->Data1 = StrToHex(text, 8);
    a_pguid->Data2 = static_cast<uint16_t>(StrToHex(text + 9, 4));
    a_pguid->Data3 = static_cast<uint16_t>(StrToHex(text + 14, 4));
    for (int at = 0; at < 8; ++at)
        a_pguid->Data4[at] = static_cast<uint8_t>(StrToHex(text + 19 + 2 * at + (at < 2 ? 0 : 1), 2));
    return true;
}

bool COsString::StrCreateGuid(char* a_szDst, size_t a_sizetDst, GUID* a_pguid, bool a_blBraces)
{
    char text[65] = {};
    if (access(kGuidGenerator, F_OK) == 0)
        ConvertRunGuidGenerator(text);
    else
        ConvertMakeGuid(text);
    if (!*text)
        return false;
    std::transform(text, text + strlen(text), text, [](char c) { return c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c; });

    if (a_pguid)
        StrToGuid(a_pguid, text, false);
    if (!a_szDst || !a_sizetDst)
        return true;
    if (!a_blBraces) {
        SStrCpy(a_szDst, a_sizetDst, text);
        return true;
    }
    return SStrPrintf(a_szDst, a_sizetDst, "{%s}", text) > 0;
}

// ---- Others ----

char* COsString::StrDuplicate(const char* a_szText, const char* a_szFile, int a_iLine, size_t a_sizetExtra,
                              size_t a_sizetLength, bool a_blPlain)
{
    if (!a_szText)
        return nullptr;
    const size_t length = a_sizetLength ? strnlen(a_szText, a_sizetLength) : strlen(a_szText);
    const size_t bytes = a_sizetExtra + std::max(length, a_sizetLength) + 1;
    void* const block = a_blPlain ? calloc(1, bytes) : OsPlace{a_szFile, a_iLine}.Alloc(bytes);
    if (!block) {
        OsLogError("OsMemAlloc failed...");
        return nullptr;
    }
    return static_cast<char*>(memcpy(block, a_szText, length));
}

EOSSTS COsString::Encrypt(void*, size_t, const void*, size_t)
{
    OsLogSerious("Not implemented...");
    return OS_STS_FAIL;
}

EOSSTS COsString::Decrypt(void*, size_t, const void*, size_t)
{
    OsLogSerious("Not implemented...");
    return OS_STS_FAIL;
}

void COsString::StrConvertCToPascal(char*) {}

void COsString::StrConvertPascalToC(char*) {}
