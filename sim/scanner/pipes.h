#pragma once
// The simulated scanner's pipes. "Out" and "in" are seen from the computer.

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>

constexpr uint16_t kScannerVendor = 0xfeed;
constexpr uint16_t kScannerProduct = 0x1000;
constexpr char kScannerIds[] = "<vid>0xfeed</vid>\n<pid>0x1000</pid>\n";
constexpr char kScannerMaker[] = "Pilvo";
constexpr char kScannerModel[] = "Demo 1000";

enum class Pipe { LockOut, LockIn, BulkOut, BulkIn, ImageFront, ImageRear, Interrupt, MgrOut, MgrIn, EventOut, EventIn };

struct PipeFacts {
    Pipe pipe;
    const char* name;  // in the lines of the program's input
    uint8_t endpoint;  // a bulk one, but for Pipe::Interrupt
    uint16_t port;     // 0: USB only

    constexpr bool IsIn() const { return endpoint & 0x80; }
};

// clang-format off
constexpr PipeFacts kPipes[] = {
    {Pipe::LockOut,    "lockout",          0x09, 5000},
    {Pipe::LockIn,     "lockin",           0x88, 5001},
    {Pipe::BulkOut,    "bulkout",          0x02, 5002},
    {Pipe::BulkIn,     "bulkin",           0x81, 5003},
    {Pipe::ImageFront, "imagefront",       0x83, 5004},
    {Pipe::ImageRear,  "imagerear",        0x84, 5005},
    {Pipe::Interrupt,  "interrupt",        0x85, 5006},
    {Pipe::MgrOut,     "mgrout",           0x0b, 5007},
    {Pipe::MgrIn,      "mgrin",            0x8a, 5008},
    {Pipe::EventOut,   "bulkoutinterrupt", 0x07, 0},
    {Pipe::EventIn,    "bulkinterrupt",    0x86, 0},
};
// clang-format on

constexpr const PipeFacts& FactsOf(Pipe pipe)
{
    return *std::ranges::find(kPipes, pipe, &PipeFacts::pipe);
}

// Images and streams travel as messages of this size, but for the last one.
constexpr size_t kImageMessageBytes = 1 << 20;
