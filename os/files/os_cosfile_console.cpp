// Reads lines from the terminal, plays sounds and waits for key presses. EditLineInit loads
// libedit at run time and keeps its functions, the editor and the history in m_editline;
// EditLineRead and EditLinePush use the editor when there is one and fall back to stdin when there
// isn't, so a failed start only costs the editing. EditLineCleanup ends this and may be followed
// by a new start. Sound is separate: it tries a raw copy of the sound on the audio device first
// and then runs a player program on a thread that the object keeps.
#define OS_UNIT "os_cosfile"
// Lines from the terminal, edited by libedit when the machine has it; key presses and sounds.

#include <dlfcn.h>
#include <fcntl.h>
#include <termios.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_cosfileimpl.h"

namespace {

constexpr const char* kConsoleLibraries[] = {"libedit.so", "libedit.so.2"};
constexpr int kConsoleHistoryLines = 800;
constexpr char kConsoleAudioDevice[] = "/dev/audio";
// Holds when the caller of Sound passes a timeout of 0.
constexpr int kConsoleSoundMs = 60000;
constexpr int kConsoleSoundStopMs = 5000;
// Limits only the text for the log; the command that is run isn't cut.
constexpr size_t kConsoleCommandSize = 512;
// Sound hands over this many pieces one by one, so its Spawn call has to change together with this
// number.
constexpr size_t kConsoleCommandPieces = 6;

// The first character of a command separates its program and arguments; "%s" is the sound's path.
struct ConsolePlayer {
    const char* program;
    const char* command;
};
constexpr ConsolePlayer kConsolePlayers[] = {
    {"/usr/bin/esdplay", "$/usr/bin/esdplay$%s"},
    {"/usr/bin/aplay", "$/usr/bin/aplay$--quiet$%s"},
};

// libedit asks for the prompt by a function without context, so there is one editor in a process.
char s_szConsolePrompt[64 + 1];

char* ConsoleGetPrompt(EditLine*)
{
    return s_szConsolePrompt;
}

// libedit crashes at a text that isn't one in the encoding of the process: a name from another, or a prompt cut within a
// letter.
void ConsoleMakeReadable(char* text)
{
    // With a null destination nothing is written; the text is only checked against the locale of
    // the process.
    if (mbstowcs(nullptr, text, 0) != static_cast<size_t>(-1))
        return;
    for (; *text; ++text)
        if (*text & 0x80)
            *text = '?';
}

// The type comes from the member that takes the address, so a name bound to the wrong member isn't
// noticed by the compiler.
template <class Function>
bool ConsoleBind(void* library, const char* name, Function& function)
{
    function = reinterpret_cast<Function>(dlsym(library, name));
    return function != nullptr;
}

bool ConsoleBindAll(void* library, OsFileEditLine& edit)
{
    // Stops at the first missing name and leaves the rest unset. The caller must then drop the
    // whole set, not use a part of it.
    return ConsoleBind(library, "el_init", edit.el_init) && ConsoleBind(library, "el_end", edit.el_end) &&
           ConsoleBind(library, "el_gets", edit.el_gets) && ConsoleBind(library, "el_push", edit.el_push) &&
           ConsoleBind(library, "el_set", edit.el_set) && ConsoleBind(library, "history_init", edit.history_init) &&
           ConsoleBind(library, "history_end", edit.history_end) && ConsoleBind(library, "history", edit.history);
}

void* ConsoleOpenLibrary()
{
    char folder[512] = "";
    // With a folder in front of the name, dlopen takes exactly this file and doesn't search the
    // library paths.
    COsCfg::GetPath(folder, sizeof(folder), OS_PATH_READABLE_FOLDER_USRLIB);
    // It stays in the process: what it knows of the terminal would be lost with it, a little more each time.
    for (const char* name : kConsoleLibraries)
        if (void* const library = dlopen((std::string(folder) + "/" + name).c_str(), RTLD_LAZY | RTLD_NODELETE))
            return library;
    return nullptr;
}

// Keys arrive one by one and unseen while this lives.
class ConsoleRawTerminal {
public:
    // m_saved is false when stdin is no terminal, a pipe for example; then the mode is neither
    // changed nor restored.
    ConsoleRawTerminal() : m_saved(tcgetattr(STDIN_FILENO, &m_former) == 0)
    {
        termios raw = m_former;
        // Without ICANON a key arrives before Enter is pressed, without ECHO it isn't shown. ISIG
        // is left alone, so Ctrl-C still interrupts.
        raw.c_lflag &= ~(ICANON | ECHO);
        if (m_saved)
            tcsetattr(STDIN_FILENO, TCSANOW, &raw);
    }
    ~ConsoleRawTerminal()
    {
        const OsCancelOff whole;
        if (m_saved)
            tcsetattr(STDIN_FILENO, TCSANOW, &m_former);
    }
    ConsoleRawTerminal(const ConsoleRawTerminal&) = delete;
    ConsoleRawTerminal& operator=(const ConsoleRawTerminal&) = delete;

private:
    // Must stay ahead of m_saved: members are initialised in this order, and the initialiser of
    // m_saved fills this one.
    termios m_former{};
    bool m_saved;
};

std::string ConsoleReplaceFile(std::string text, const char* file)
{
    // Replaces the first "%s" only; a text without one comes back unchanged.
    if (const size_t at = text.find("%s"); at != std::string::npos)
        text.replace(at, 2, file);
    return text;
}

std::string ConsoleRawSound(const char* file)
{
    const std::string path(file);
    const size_t dot = path.rfind('.');
    const size_t slash = path.rfind('/');
    // "/a/b.wav" gives "/a/b.au". In "/a.d/b" the last dot belongs to the folder, so there is no
    // raw name and the result is empty.
    return dot == std::string::npos || (slash != std::string::npos && dot < slash) ? "" : path.substr(0, dot) + ".au";
}

// False when there is no device to play it on.
bool ConsolePlayRaw(const std::string& raw)
{
    const OsDescriptor device(open(kConsoleAudioDevice, O_WRONLY | O_CLOEXEC));
    if (!device)
        return false;
    char* data = nullptr;
    size_t length = 0;
    // The device is there, so a file that can't be read still gives true, and Sound doesn't go on
    // to a player.
    if (COsFile::ReadFile(raw.c_str(), &data, true, 0, &length) != OS_STS_SUCCESS)
        return true;
    const OsPtr<char> owner(data);
    if (write(device.Get(), data, length) != static_cast<ssize_t>(length))
        OsLogDebug("fwrite sound failed...");
    return true;
}

// The configured player; the first one that the machine has when none is configured.
std::string ConsolePlayerCommand()
{
    if (!g_poscfg)
        return "";
    // The player that is found goes into the configuration, so later sounds find it there and the
    // programs aren't looked for again.
    if (!*g_poscfg->Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCEPLAYSOUND))
        for (const ConsolePlayer& player : kConsolePlayers)
            if (COsFile::Exists(player.program)) {
                g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCEPLAYSOUND, player.command, false);
                break;
            }
    return g_poscfg->Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCEPLAYSOUND);
}

}  // namespace

void COsFile::EditLineInit()
{
    OS_FORWARD(m_posfileimpl, );
    // A second start would otherwise lose the editor and the history of the first.
    EditLineCleanup();
    OsFileEditLine& edit = m_posfileimpl->m_editline;
    edit.library = ConsoleOpenLibrary();
    if (!edit.library) {
        OsLogDebug("dlopen failed...%s", kConsoleLibraries[0]);
        return;
    }
    if (!ConsoleBindAll(edit.library, edit)) {
        OsLogError("dlsym failed...");
        // Editor and history are still null here, so this only closes the library and forgets the
        // addresses.
        EditLineCleanup();
        return;
    }
    // A copy, because ConsoleMakeReadable changes the text in place.
    std::string application = OsCfgSetting(OS_CFGTAG_APPLICATION);
    ConsoleMakeReadable(application.data());
    edit.editor = edit.el_init(application.c_str(), stdin, stdout, stderr);
    if (!edit.editor) {
        OsLogError("el_init failed...");
        EditLineCleanup();
        return;
    }
    edit.el_set(edit.editor, EL_PROMPT, ConsoleGetPrompt);
    edit.el_set(edit.editor, EL_EDITOR, "emacs");

    edit.lines = edit.history_init();
    if (!edit.lines) {
        OsLogError("history_init failed...");
        EditLineCleanup();
        return;
    }
    HistEvent event;
    edit.history(edit.lines, &event, H_SETSIZE, kConsoleHistoryLines);
    // A line equal to the one before it isn't entered again.
    edit.history(edit.lines, &event, H_SETUNIQUE, 1);
    // Lets the editor's keys walk through the history. The history stays a separate object, which
    // EditLineCleanup ends by itself.
    edit.el_set(edit.editor, EL_HIST, edit.history, edit.lines);
}

void COsFile::EditLineRead(const char* color, const char* prompt, char* line, size_t size)
{
    OS_FORWARD(m_posfileimpl, );
    if (!line || size == 0)
        return;
    // Each early return below thus leaves an empty line.
    line[0] = '\0';
    OsFileEditLine& edit = m_posfileimpl->m_editline;
    if (edit.editor) {
        // 63 characters, the blank and the terminator fill the 65 bytes exactly. The cut may fall
        // inside a letter, so the text is checked after it.
        snprintf(s_szConsolePrompt, sizeof(s_szConsolePrompt), "%.63s ", prompt ? prompt : "");
        ConsoleMakeReadable(s_szConsolePrompt);
        int count = 0;
        const char* const text = edit.el_gets(edit.editor, &count);
        // The count includes the line end: "a" and Enter give 2, Enter alone gives 1. An empty
        // line and the end of the input look the same to the caller.
        if (!text || count < 2)  // nothing but the end of the line
            return;
        HistEvent event;
        edit.history(edit.lines, &event, H_ENTER, text);
        COsString::SStrCpy(line, size, text);
        return;
    }
    printf("%s ", prompt ? prompt : "");
    fflush(stdout);
    // fgets keeps one more byte for the terminator, so a size of 10 reads at most 8 characters;
    // the rest of a longer line stays in stdin for the next call.
    if (size < 3 || !fgets(line, static_cast<int>(size) - 1, stdin))
        line[0] = '\0';
    // Pushed text was never typed, so the terminal hasn't shown it. The flag is taken back at
    // once, so that the next line isn't shown twice.
    if (std::exchange(edit.pushed, false))
        EditLineDisplay(line);
}

void COsFile::EditLinePush(const char* text)
{
    OS_FORWARD(m_posfileimpl, );
    if (!text)
        return;
    OsFileEditLine& edit = m_posfileimpl->m_editline;
    if (edit.editor) {
        edit.el_push(edit.editor, text);
        // Ends the pushed line, so that the next el_gets returns it without a key press.
        edit.el_push(edit.editor, "\n");
        return;
    }
    // What is put back last is read first, so the line goes in from its end: for "ab" the line
    // end, 'b', 'a'. The cast below keeps a byte of 0xFF from being taken for EOF.
    ungetc('\n', stdin);
    for (size_t at = strlen(text); at > 0; --at)
        ungetc(static_cast<unsigned char>(text[at - 1]), stdin);
    edit.pushed = true;
}

void COsFile::EditLineDisplay(const char* text)
{
    fputs(text ? text : "", stdout);
    fflush(stdout);
}

void COsFile::EditLineCleanup()
{
    OS_FORWARD(m_posfileimpl, );
    // The state is emptied before anything is ended, so a second call finds nothing to do.
    OsFileEditLine edit = std::exchange(m_posfileimpl->m_editline, {});
    // Pushed text waits in stdin, not in the editor, and outlives it.
    m_posfileimpl->m_editline.pushed = edit.pushed;
    // The library goes last, since the functions called here lie in it.
    if (edit.lines)
        edit.history_end(edit.lines);
    if (edit.editor)
        edit.el_end(edit.editor);
    if (edit.library)
        dlclose(edit.library);
}

EOSSTS COsFile::Sound(const char* file, int timeout)
{
    OS_FORWARD(m_posfileimpl, OS_STS_FAIL);
    if (!file || !*file) {
        OsLogError("a_szSoundName is NULL or empty...");
        return OS_STS_BADARG;
    }
    const std::string raw = ConsoleRawSound(file);
    const bool hasraw = !raw.empty() && Exists(raw.c_str());
    // A raw copy beside the sound, "x.au" for "x.wav", is preferred; the player is needed only
    // when there is none or no device takes it.
    if (hasraw && ConsolePlayRaw(raw))
        return OS_STS_SUCCESS;
    if (!Exists(file))
        return hasraw ? OS_STS_SUCCESS : OS_STS_FILE_NOTFOUND;

    const std::string command = ConsolePlayerCommand();
    const std::string shown = ConsoleReplaceFile(command, file).substr(0, kConsoleCommandSize - 1);
    OsLogDebug("Sound: <%s>", shown.c_str());
    if (command.empty())
        return OS_STS_SUCCESS;
    // Cut before the path takes its place, so that the path may hold the separator.
    std::array<std::string, kConsoleCommandPieces> pieces;
    size_t count = 0;
    for (size_t begin = 1; begin < command.size();) {
        // At the last piece find gives npos, the largest value, and min turns it into the end of
        // the command. "$/usr/bin/aplay$--quiet$%s" gives three pieces, the first from 1 up to 15;
        // empty pieces are left out.
        const size_t end = std::min(command.find(command[0], begin), command.size());
        if (end > begin) {
            if (count == pieces.size()) {
                OsLogSerious("command overflow...");
                return OS_STS_FAIL;
            }
            pieces[count++] = ConsoleReplaceFile(command.substr(begin, end - begin), file);
        }
        begin = end + 1;
    }
    if (count == 0)
        return OS_STS_SUCCESS;

    // Made at the first sound that needs a player and kept for later ones.
    if (!m_posfileimpl->m_soundthread)
        m_posfileimpl->m_soundthread.reset(OsNew<COsThread>());
    COsThread* const player = m_posfileimpl->m_soundthread.get();
    if (!player) {
        OsLogSerious("OsMemNew failed...");
        return OS_STS_FAIL;
    }
    const auto piece = [&](size_t index) { return index < count ? pieces[index].c_str() : nullptr; };
    // Pieces that the command doesn't have go in as null.
    player->Spawn(0, piece(0), piece(0), piece(1), piece(2), piece(3), piece(4), piece(5), nullptr);
    // The caller waits here until the sound has ended. A player that takes too long is stopped,
    // and the sound still counts as played.
    if (player->SpawnWait(timeout ? timeout : kConsoleSoundMs) == OS_STS_TIMEOUT)
        player->SpawnStop(kConsoleSoundStopMs);
    return OS_STS_SUCCESS;
}

EOSSTS COsFile::PressKey(EOSFILEKEY key, bool unused1, bool unused2, bool unused3)
{
    {
        // The inner block ends before the key is judged, so the terminal has its former mode again
        // when the error is logged. A wrong key value is refused only after the wait.
        const ConsoleRawTerminal raw;
        getchar();
    }
    if (key == OS_FILEKEY_ANY)
        return OS_STS_SUCCESS;
    OsLogError("a_eosFileKey is bad...");
    return OS_STS_FAIL;
}

size_t COsFile::Print(const char* text, const void* data, size_t length)
{
    return length;
}

// Steps of the services stop; nothing to do on this platform.
void COsFile::CleanStatic() {}

void COsFile::Shutdown() {}
