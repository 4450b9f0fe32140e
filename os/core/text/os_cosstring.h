#pragma once
// The framework's text toolbox. Bounded operations never cut a text silently: what doesn't fit is refused, logged, and
// leaves the destination as it was. Only the formatted prints cut, and answer -1 then.
//
// Sizes count elements of the destination with its terminator. Names with Mbs are the same operations as those with
// SStr; names with Wcs work on wide text.

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <cwchar>

#include "os/core/os_def.h"

// Texts carry the low 32 bits of the first field.
struct GUID {
    uint64_t Data1;
    uint16_t Data2;
    uint16_t Data3;
    uint8_t Data4[8];
};

class COsString {
public:
    // Copy, append, trim. The destination, or null when nothing was written.
    static char* SStrCpy(char* a_szDst, size_t a_sizetDst, const char* a_szSrc);
    // Like strncpy: pads with NULs up to the count, and adds no terminator to a text of count characters or more.
    static char* SStrNcpy(char* a_szDst, size_t a_sizetDst, const char* a_szSrc, size_t a_sizetCount);
    static char* SStrCat(char* a_szDst, size_t a_sizetDst, const char* a_szSrc);
    static char* SStrNcat(char* a_szDst, size_t a_sizetDst, const char* a_szSrc, size_t a_sizetCount);
    static char* SStrTrim(char* a_szDst, size_t a_sizetDst, const char* a_szSrc);  // source and destination may be one

    static char* SMbsCpy(char* a_szDst, size_t a_sizetDst, const char* a_szSrc);
    static char* SMbsNcpy(char* a_szDst, size_t a_sizetDst, const char* a_szSrc, size_t a_sizetCount);
    static char* SMbsCat(char* a_szDst, size_t a_sizetDst, const char* a_szSrc);
    static char* SMbsNcat(char* a_szDst, size_t a_sizetDst, const char* a_szSrc, size_t a_sizetCount);

    static wchar_t* SWcsCpy(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc);
    static wchar_t* SWcsNcpy(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc, size_t a_sizetCount);
    static wchar_t* SWcsCat(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc);
    static wchar_t* SWcsNcat(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc, size_t a_sizetCount);
    static wchar_t* SWcsTrim(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc);

    // Formatted print: the length written; -1 when it was cut to the size or failed.
    static int SStrPrintf(char* a_szDst, size_t a_sizetDst, const char* a_szFormat, ...)
        __attribute__((format(printf, 3, 4)));
    static int SMbsPrintf(char* a_szDst, size_t a_sizetDst, const char* a_szFormat, ...)
        __attribute__((format(printf, 3, 4)));
    static int SWcsPrintf(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szFormat, ...);
    // Appends; the new total length.
    static int SStrCatf(char* a_szDst, size_t a_sizetDst, const char* a_szFormat, ...) __attribute__((format(printf, 3, 4)));
    // The length of the full output, also when it was cut.
    static int SStrVprintf(char* a_szDst, size_t a_sizetDst, const char* a_szFormat, va_list a_valist)
        __attribute__((format(printf, 3, 0)));
    // The length that the output would have. The list is copied, not consumed.
    static int StrVcprintf(const char* a_szFormat, va_list a_valist) __attribute__((format(printf, 1, 0)));

    // OS_STS_NODATA when the pattern doesn't occur, OS_STS_FAIL when the text grows too long. Replacements aren't
    // searched again.
    static EOSSTS SStrReplace(char* a_szDst, size_t a_sizetDst, const char* a_szPattern, const char* a_szReplacement,
                              bool a_blAll);
    static EOSSTS SWcsReplace(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szPattern,
                              const wchar_t* a_szReplacement, bool a_blAll);

    // Search and compare. An empty prefix, suffix or needle matches only next to nothing; see the .cpp.
    static bool StrStartsWith(const char* a_szText, const char* a_szPrefix, bool a_blIgnoreCase = false);
    static bool StrEndsWith(const char* a_szText, const char* a_szSuffix, bool a_blIgnoreCase = false);
    static bool WcsEndsWith(const wchar_t* a_szText, const wchar_t* a_szSuffix, bool a_blIgnoreCase = false);
    static const char* StrIstr(const char* a_szText, const char* a_szNeedle);
    static char* StrIstr(char* a_szText, const char* a_szNeedle)
    {
        return const_cast<char*>(StrIstr(const_cast<const char*>(a_szText), a_szNeedle));
    }
    // The text needs no terminator within the limit.
    static const char* StrNstr(const char* a_szText, const char* a_szNeedle, size_t a_sizetLimit,
                               bool a_blIgnoreCase = false);
    static char* StrNstr(char* a_szText, const char* a_szNeedle, size_t a_sizetLimit, bool a_blIgnoreCase = false)
    {
        return const_cast<char*>(StrNstr(const_cast<const char*>(a_szText), a_szNeedle, a_sizetLimit, a_blIgnoreCase));
    }
    static int StrWildCmp(const char* a_szPattern, const char* a_szText, bool a_blIgnoreCase = false);  // 0: matches
    static int StrIcmpLocale(const char* a_szA, const char* a_szB);
    static int WcsIcmpLocale(const wchar_t* a_szA, const wchar_t* a_szB);
    static char* SStrTok(char* a_szText, const char* a_szDelimiters, char** a_pszState);
    static wchar_t* SWcsTok(wchar_t* a_szText, const wchar_t* a_szDelimiters, wchar_t** a_pszState);
    static const char* StrFirstWhitespace(const char* a_szSrc);
    static char* StrFirstWhitespace(char* a_szSrc)
    {
        return const_cast<char*>(StrFirstWhitespace(const_cast<const char*>(a_szSrc)));
    }
    static const char* StrFirstNonWhitespace(const char* a_szSrc);
    static char* StrFirstNonWhitespace(char* a_szSrc)
    {
        return const_cast<char*>(StrFirstNonWhitespace(const_cast<const char*>(a_szSrc)));
    }

    // Lengths and numbers.
    static int SStrLen(const char* a_szText, size_t a_sizetMax);  // -1 without a terminator within the maximum
    static int SUtf8Len(const char* a_szText);                    // characters, not bytes
    static bool IsNum(const char* a_szText);                      // digits only; true for an empty text
    static uint32_t StrToFastHex(const char* a_szText);           // up to the first other character; "0x" is allowed
    static uint64_t StrToFastHex64(const char* a_szText);
    static intptr_t StrToFastHexIntPtr(const char* a_szText);
    static uint32_t StrToHex(const char* a_szText, int a_iDigits);
    static intptr_t StrToHexIntPtr(const char* a_szText, int a_iDigits);
    static char* SStrFromNum(int a_iNumber, char* a_szDst, size_t a_sizetDst, int a_iRadix);  // radix 10 or 16
    static char* SStrFromNum64(long long a_llNumber, char* a_szDst, size_t a_sizetDst, int a_iRadix);
    static char* SMbsFromNum(int a_iNumber, char* a_szDst, size_t a_sizetDst, int a_iRadix);
    static int PtrToStr(char* a_szDst, size_t a_sizetDst, const void* a_pvValue);  // 16 digits; the size must exceed 16

    // The name of a status. The text of an unnamed one stands until the next such call.
    static const char* StrFromOsSts(int a_eossts);

    // Versions: "1.2.3.4", or packed into eight digits "01020304".
    static EOSSTS StrConvertVersionToFields(const char* a_szVersion, int* a_piMajor, int* a_piMinor, int* a_piThird,
                                            int* a_piFourth);
    static int StrConvertVersionFromFields(char* a_szDst, size_t a_sizetDst, bool a_blDotted, int a_iMajor, int a_iMinor,
                                           int a_iThird, int a_iFourth);
    static int StrConvertVersion(char* a_szDst, size_t a_sizetDst, bool a_blDotted, const char* a_szVersion);

    // Identifiers: 36 characters, 38 with braces. For a new one text and record are both optional.
    static bool StrFromGuid(char* a_szDst, size_t a_sizetDst, const GUID* a_pguid, bool a_blBraces);
    static bool StrToGuid(GUID* a_pguid, const char* a_szText, bool a_blBraces);
    static bool StrCreateGuid(char* a_szDst, size_t a_sizetDst, GUID* a_pguid, bool a_blBraces);

    // A copy with extra zeroed bytes behind it, released with COsMem::Free, or with free when the flag asks for calloc.
    // Length 0 means the whole text.
    static char* StrDuplicate(const char* a_szText, const char* a_szFile, int a_iLine, size_t a_sizetExtra = 0,
                              size_t a_sizetLength = 0, bool a_blPlain = false);

    // Not supported: the first two fail, the others do nothing.
    static EOSSTS Encrypt(void* a_pvDst, size_t a_sizetDst, const void* a_pvSrc, size_t a_sizetSrc);
    static EOSSTS Decrypt(void* a_pvDst, size_t a_sizetDst, const void* a_pvSrc, size_t a_sizetSrc);
    static void StrConvertCToPascal(char* a_szText);
    static void StrConvertPascalToC(char* a_szText);

    // Splits a command line as a shell expands its words. The block (a null-terminated argv) is released with the
    // second function, which also clears the pointer.
    static EOSSTS StrParseCommandLine(const char* a_szCommandLine, int* a_piArgc, char*** a_pppszArgv);
    static void StrParseCommandLineFree(char*** a_pppszArgv);

    // One line of standard input without its end; null at the end of input.
    static char* SStrGet(char* a_szDst, size_t a_sizetDst);
    // Waits for input, then tells whether its next character is one of the set (empty: any character).
    static bool SStrIsPendingStdin(const char* a_szSet, bool a_blUnused);

    // For log lines only: texts with their addresses, names and pairing ids masked, unless ZOR_REDACT is "0".
    // Never null. Log the text at once: later calls overwrite it.
    static const char* StrRedactIpDns(const char* a_szText);
    static const char* StrRedactUrl(const char* a_szUrl);
    static const char* StrRedactServer(const char* a_szUrl);
    static const char* StrRedactFilterFile(const char* a_szText);
};
