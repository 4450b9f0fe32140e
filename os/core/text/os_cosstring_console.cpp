#define OS_UNIT "os_cosstring"
// Command lines and console input.

#include <wordexp.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

namespace {

struct ConsoleWords : wordexp_t {
    explicit ConsoleWords(const char* text) : wordexp_t{}, result(wordexp(text, this, 0)) {}
    ~ConsoleWords()
    {
        // Also what a failed expansion left behind for want of memory.
        if (result == 0 || result == WRDE_NOSPACE)
            wordfree(this);
    }
    ConsoleWords(const ConsoleWords&) = delete;
    ConsoleWords& operator=(const ConsoleWords&) = delete;

    const int result;
};

}  // namespace

EOSSTS COsString::StrParseCommandLine(const char* a_szCommandLine, int* a_piArgc, char*** a_pppszArgv)
{
    if (a_piArgc)
        *a_piArgc = 0;
    if (a_pppszArgv)
        *a_pppszArgv = nullptr;
    if (!a_szCommandLine || !a_piArgc || !a_pppszArgv)
        return OS_STS_BADARG;

    const char* text = a_szCommandLine;
    if (!strncmp(text, "@!@", 3))
        text += 3;
    while (*text && static_cast<unsigned char>(*text) <= ' ')
        ++text;
    if (!*text)
        return OS_STS_NODATA;

    const ConsoleWords words(text);
    if (words.result != 0)
        return OS_STS_NODATA;

    // One block: the pointers, room for 64 at least, then the texts.
    const size_t pointers = std::max<size_t>(64, words.we_wordc + 1) * sizeof(char*);
    size_t bytes = pointers;
    for (size_t word = 0; word < words.we_wordc; ++word)
        bytes += strlen(words.we_wordv[word]) + 1;
    char** const argv = static_cast<char**>(calloc(1, bytes));
    if (!argv)
        return OS_STS_LOWMEMORY;
    char* put = reinterpret_cast<char*>(argv) + pointers;
    for (size_t word = 0; word < words.we_wordc; ++word) {
        argv[word] = put;
        put = stpcpy(put, words.we_wordv[word]) + 1;
    }
    *a_piArgc = static_cast<int>(words.we_wordc);
    *a_pppszArgv = argv;
    return OS_STS_SUCCESS;
}

void COsString::StrParseCommandLineFree(char*** a_pppszArgv)
{
    if (!a_pppszArgv)
        return;
    free(*a_pppszArgv);
    *a_pppszArgv = nullptr;
}

char* COsString::SStrGet(char* a_szDst, size_t a_sizetDst)
{
    if (!a_szDst || !a_sizetDst) {
        OsLogSerious("SStrGet failed...%p %u", a_szDst, static_cast<unsigned>(a_sizetDst));
        return nullptr;
    }
    memset(a_szDst, 0, a_sizetDst);
    for (size_t at = 0; at + 1 < a_sizetDst; ++at) {
        const int character = getc(stdin);
        if (character == EOF)
            return nullptr;
        if (character == '\n' || character == '\r')
            break;
        a_szDst[at] = static_cast<char>(character);
    }
    return a_szDst;
}

bool COsString::SStrIsPendingStdin(const char* a_szSet, bool)
{
    const int character = getc(stdin);
    if (character == EOF)
        return false;
    ungetc(character, stdin);
    return !a_szSet || !*a_szSet || (character && strchr(a_szSet, character));
}
