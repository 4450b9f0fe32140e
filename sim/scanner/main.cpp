// A Demo 1000 on a real wire:
//
//     scanner [--usb] [--net ADDRESS] [--tls] [--serial N] [--list FILE] [--unplugged]
//
// It scans as sim/device/script.h tells, prints "ready" and, with USB, the UMOCKDEV_DIR for its clients, and ends when its
// input does. With --list it keeps that device list up to date, as the service would. Each line of the input is answered
// "ok", or "bad" when it isn't one of these; pipes.h has the names of the pipes.
//
//     unplug [usb|net]      the USB device goes, the ports and their connections close; and "plug"
//     twin 10000002         a second USB device, which only answers for its descriptors; without a number the twins go
//     lock busy 2           the next two lock tasks get that answer; also waking, notowner, and close for none
//     echo 1                the next connection gets a wrong echo
//     send mgrin 48690a     a message; on lockin it takes the place of the next lock task's reply
//     raw bulkin 0400       the same without a frame
//     stream imagefront 99  so many bytes, each its offset modulo 251
//     stall bulkout 300     the pipe neither reads nor answers for 300 ms
//     think 14000           each lock task on USB is answered only after so many ms
//     fail                  the next transfer on USB ends with an error, and the device stays
//     sleep                 the computer sleeps: all transfers that wait on USB end, and the device stays
//     press 2               a button of the panel
//     event {"Event":"x"}   an event with this body
//     set UserMode SINGLE   a key of the web API's settings; USB tells SerialNum from the next plug on
//     owner PCID            another computer owns the scanner, which matters in that mode
//     http POST 429 2       the next two event requests of that method get the status; "silent" for no reply,
//                           0 for a transfer on USB that fails in its place
//     http GET 200 1 {"a    and with this body, "-" for an empty one; SETTINGS are the requests for the two documents
//     registration          prints the body of the current registration, or an empty line

#include <signal.h>

#include <algorithm>
#include <iostream>
#include <sstream>

#include "os/core/memory/os_cosmem.h"
#include "sim/scanner/machine.h"

namespace {

// The words of a line after its first. Each function throws when it doesn't find what it wants.
class Words {
public:
    explicit Words(const std::string& line) : m_words(line) {}

    std::string Word()
    {
        std::string word;
        m_words >> word;
        return word;
    }
    int Number() { return std::stoi(Word()); }
    std::string Rest()
    {
        std::string rest;
        std::getline(m_words >> std::ws, rest);
        return rest;
    }
    Pipe PipeName()
    {
        const std::string name = Word();
        for (const PipeFacts& facts : kPipes)
            if (name == facts.name)
                return facts.pipe;
        throw std::invalid_argument(name);
    }
    std::string Bytes()
    {
        const std::string hex = Word();
        std::string bytes;
        for (size_t at = 0; at < hex.size(); at += 2)
            bytes += static_cast<char>(std::stoi(hex.substr(at, 2), nullptr, 16));
        return bytes;
    }

private:
    std::istringstream m_words;
};

template <bool kFramed>
void SendLine(Machine& machine, Words& words)
{
    const Pipe pipe = words.PipeName();
    Message message = Message::Of(words.Bytes());
    message.framed = kFramed;
    if (pipe == Pipe::LockIn)
        machine.firmware.lock.AnswerWith(message);
    else
        machine.WireOf(pipe).Send(pipe, message);
}

// Every message is a piece of the same pattern.
void StreamLine(Machine& machine, Words& words)
{
    constexpr size_t kPeriod = 251;
    static const Message pattern = [] {
        std::string bytes(kImageMessageBytes + kPeriod, 0);
        for (size_t at = 0; at < bytes.size(); ++at)
            bytes[at] = static_cast<char>(at % kPeriod);
        return Message::Of(bytes);
    }();
    const Pipe pipe = words.PipeName();
    const size_t size = std::stoull(words.Word());
    Wire& wire = machine.WireOf(pipe);
    for (size_t at = 0; at < size; at += kImageMessageBytes)
        wire.Send(pipe, {pattern.owner, pattern.bytes.substr(at % kPeriod, std::min(size - at, kImageMessageBytes))});
}

void StallLine(Machine& machine, Words& words)
{
    const Pipe pipe = words.PipeName();
    machine.firmware.Stall(pipe, std::chrono::milliseconds(words.Number()));
}

void LockLine(Machine& machine, Words& words)
{
    const std::string status = words.Word();
    machine.firmware.lock.Refuse(status, words.Number());
}

void SetLine(Machine& machine, Words& words)
{
    const std::string key = words.Word();
    machine.firmware.web.Set(key, words.Rest());
}

void HttpLine(Machine& machine, Words& words)
{
    const std::string method = words.Word();
    const std::string status = words.Word();
    const int times = words.Number();
    std::optional<HttpReply> reply;
    if (status != "silent")
        reply = HttpReply{std::stoi(status)};
    if (const std::string body = words.Rest(); reply && !body.empty())
        reply->body = body == "-" ? "" : body;
    machine.firmware.web.Fail(method, reply, times);
}

constexpr struct {
    std::string_view name;
    void (*handler)(Machine&, Words&);
} kLines[] = {
    {"plug", [](Machine& machine, Words& words) { machine.Connect(words.Word(), /*plugged=*/true); }},
    {"unplug", [](Machine& machine, Words& words) { machine.Connect(words.Word(), /*plugged=*/false); }},
    {"twin", [](Machine& machine, Words& words) { machine.Twin(words.Word()); }},
    {"lock", LockLine},
    {"echo", [](Machine& machine, Words& words) { machine.SpoilEchoes(words.Number()); }},
    {"send", SendLine<true>},
    {"raw", SendLine<false>},
    {"stream", StreamLine},
    {"stall", StallLine},
    {"think", [](Machine& machine, Words& words) { machine.firmware.thinks = std::chrono::milliseconds(words.Number()); }},
    {"fail", [](Machine& machine, Words&) { machine.firmware.cablefails = true; }},
    {"sleep", [](Machine& machine, Words&) { ++machine.firmware.sleeps; }},
    {"press", [](Machine& machine, Words& words) { machine.firmware.web.Press(words.Word()); }},
    {"event", [](Machine& machine, Words& words) { machine.firmware.web.Event(words.Rest()); }},
    {"set", SetLine},
    {"owner", [](Machine& machine, Words& words) { machine.firmware.web.SetOwner(words.Word()); }},
    {"http", HttpLine},
    {"registration", [](Machine& machine, Words&) { std::cout << machine.firmware.web.Registration() << "\n"; }},
};

bool Obey(Machine& machine, const std::string& line)
try {
    Words words(line);
    const auto known = std::ranges::find(kLines, words.Word(), [](const auto& one) { return one.name; });
    if (known == std::end(kLines))
        return false;
    known->handler(machine, words);
    return true;
} catch (const std::exception& error) {
    std::cerr << "scanner: " << error.what() << "\n";
    return false;
}

bool ReadOptions(char** argument, MachineOptions& options, bool& plugged)
{
    while (*++argument) {
        const std::string_view name = *argument;
        if (name == "--usb")
            options.usb = true;
        else if (name == "--tls")
            options.tls = true;
        else if (name == "--unplugged")
            plugged = false;
        else if (name == "--net" && argument[1])
            options.address = *++argument;
        else if (name == "--serial" && argument[1])
            options.serial = *++argument;
        else if (name == "--list" && argument[1])
            options.list = *++argument;
        else
            return false;
    }
    return options.usb || !options.address.empty();
}

}  // namespace

int main(int, char** argv)
try {
    MachineOptions options;
    bool plugged = true;
    if (!ReadOptions(argv, options, plugged)) {
        std::cerr << "usage: scanner [--usb] [--net ADDRESS] [--tls] [--serial N] [--list FILE] [--unplugged]\n";
        return 2;
    }
    if (options.usb)
        UsbDevice::Preload(argv);
    signal(SIGPIPE, SIG_IGN);
    // The reader of XML needs this much of the services. A scanner has no settings and no log on the computer.
    COsMem memory(OS_MEMMETHOD_GLOBALALLOC, 1);
    g_posmem = &memory;

    Machine machine(options);
    machine.Connect("", plugged);
    std::cout << "ready " << machine.UsbFolder() << std::endl;
    for (std::string line; std::getline(std::cin, line);) {
        const bool obeyed = Obey(machine, line);
        std::cout << (obeyed ? "ok" : "bad") << std::endl;
    }
    return 0;
} catch (const std::exception& error) {
    std::cerr << "scanner: " << error.what() << "\n";
    return 1;
}
