#define OS_UNIT "files_bench"

// The framework's compression beside bzip2, and its ZIP archives beside the plain work of zlib.

#include <benchmark/benchmark.h>
#include <bzlib.h>
#include <zlib.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <string>
#include <vector>

#include "os/core/memory/os_cosmem.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_cosfileimpl.h"
#include "os/files/os_coszip.h"

namespace {

constexpr size_t kFilesBenchSize = 32 << 20;
constexpr const char* kFilesBenchKinds[] = {"text", "blank page", "random"};

// The text is that of a log: lines that are alike.
std::vector<uint8_t> FilesBenchData(int64_t kind)
{
    std::vector<uint8_t> data(kFilesBenchSize, 0xFF);
    std::mt19937 random(1);
    if (kind == 2)
        for (uint8_t& byte : data)
            byte = static_cast<uint8_t>(random());
    if (kind == 0) {
        constexpr const char* kWords[] = {"scanner", "page",  "opened", "status", "usb",
                                          "the",     "image", "queue",  "feeder", "of"};
        std::string text;
        while (text.size() < data.size()) {
            text += std::to_string(text.size()) + " os_cosusb T" + std::to_string(random() % 100);
            for (int i = 0; i < 8; ++i)
                text += std::string(" ") + kWords[random() % std::size(kWords)];
            text += "\n";
        }
        memcpy(data.data(), text.data(), data.size());
    }
    return data;
}

void CompressCosfile(benchmark::State& state)
{
    const COsMem memory(OS_MEMMETHOD_GLOBALALLOC, 1);
    const std::vector<uint8_t> data = FilesBenchData(state.range(0));
    std::vector<uint8_t> stream(34 << 20);
    std::vector<uint8_t> work(65536);
    uint32_t length = 0;
    for (auto _ : state)
        COsFileImpl::CompressChunk(stream, &length, data, OS_FILECOMPRESSION_BWT, work, nullptr, nullptr, nullptr);
    state.SetLabel(std::string(kFilesBenchKinds[state.range(0)]) + " to " + std::to_string(length));
}
BENCHMARK(CompressCosfile)->DenseRange(0, 2)->Unit(benchmark::kMillisecond);

void CompressBzip2(benchmark::State& state)
{
    std::vector<uint8_t> data = FilesBenchData(state.range(0));
    std::vector<uint8_t> stream(34 << 20);
    unsigned length = 0;
    for (auto _ : state) {
        length = static_cast<unsigned>(stream.size());
        BZ2_bzBuffToBuffCompress(reinterpret_cast<char*>(stream.data()), &length, reinterpret_cast<char*>(data.data()),
                                 static_cast<unsigned>(data.size()), 9, 0, 0);
    }
    state.SetLabel(std::string(kFilesBenchKinds[state.range(0)]) + " to " + std::to_string(length));
}
BENCHMARK(CompressBzip2)->DenseRange(0, 2)->Unit(benchmark::kMillisecond);

void ZipCoszip(benchmark::State& state)
{
    const COsMem memory(OS_MEMMETHOD_GLOBALALLOC, 1);
    const std::vector<uint8_t> data = FilesBenchData(state.range(0));
    const std::string source = std::filesystem::temp_directory_path() / "zipbench";
    const std::string archive = source + ".zip";
    std::ofstream(source, std::ios::binary).write(reinterpret_cast<const char*>(data.data()), kFilesBenchSize);
    for (auto _ : state) {
        COsZip zip;
        if (zip.Compress(archive.c_str(), nullptr, nullptr, source.c_str(), true, nullptr, nullptr) != OS_STS_SUCCESS)
            state.SkipWithError("failed");
    }
    state.SetLabel(kFilesBenchKinds[state.range(0)]);
    std::filesystem::remove(source);
    std::filesystem::remove(archive);
}
BENCHMARK(ZipCoszip)->DenseRange(0, 2)->Unit(benchmark::kMillisecond);

// What every ZIP program has to do: deflate and checksum.
void ZipZlib(benchmark::State& state)
{
    const std::vector<uint8_t> data = FilesBenchData(state.range(0));
    std::vector<uint8_t> out(34 << 20);
    for (auto _ : state) {
        z_stream stream = {};
        deflateInit2(&stream, 9, Z_DEFLATED, -15, 8, Z_DEFAULT_STRATEGY);
        stream.next_in = const_cast<uint8_t*>(data.data());
        stream.avail_in = static_cast<uInt>(data.size());
        stream.next_out = out.data();
        stream.avail_out = static_cast<uInt>(out.size());
        deflate(&stream, Z_FINISH);
        deflateEnd(&stream);
        benchmark::DoNotOptimize(crc32(0, data.data(), static_cast<uInt>(data.size())));
    }
    state.SetLabel(kFilesBenchKinds[state.range(0)]);
}
BENCHMARK(ZipZlib)->DenseRange(0, 2)->Unit(benchmark::kMillisecond);

}  // namespace
