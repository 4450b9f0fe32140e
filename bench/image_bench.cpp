#define OS_UNIT "image_bench"

// A colour page of 25 MB as a TIFF file, beside a plain write of the same bytes. It may cost 1.3 times as much. The other
// formats for comparison.

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "os/config/os_services.h"
#include "os/core/os_habits.h"
#include "os/image/os_cosimage.h"

namespace {

constexpr uint32_t kImageWidth = 2550;  // US letter at 300 dpi
constexpr uint32_t kImageHeight = 3300;
constexpr uint32_t kImageSize = 3 * kImageWidth * kImageHeight;

// Where scans usually go: a real disk.
struct ImageBenchPage {
    ImageBenchPage()
    {
        std::filesystem::create_directories(folder);
        for (uint32_t i = 0; i < kImageSize; ++i)
            data[i] = static_cast<char>(i * 7 ^ i >> 11);
        Write(block);
    }
    ~ImageBenchPage() { std::filesystem::remove_all(folder); }

    void Write(const std::string& path) const
    {
        const int descriptor = open(path.c_str(), O_CREAT | O_TRUNC | O_WRONLY | O_CLOEXEC, 0666);
        for (size_t done = 0; done < data.size();)
            done += static_cast<size_t>(std::max<ssize_t>(write(descriptor, data.data() + done, data.size() - done), 0));
        close(descriptor);
    }

    const std::string folder = "/var/tmp/suite_bench_" + std::to_string(getpid());
    const std::string block = folder + "/block";
    const std::string file = folder + "/image";
    std::string data = std::string(kImageSize, '\0');
};

void ImagePlainWrite(benchmark::State& state)
{
    const ImageBenchPage page;
    for (auto _ : state) {
        page.Write(page.file);
        state.PauseTiming();
        unlink(page.file.c_str());
        state.ResumeTiming();
    }
}

void ImageCreate(benchmark::State& state, EOSIMAGEFILEFORMAT format, bool direct)
{
    const ImageBenchPage page;
    setenv("ZOR_COMPANYNAMESHORT", "suitebench", 1);  // logs and data that are nobody else's
    OsServicesStart(nullptr, 0);
    {
        COsImage image;
        char report[1024];
        COsImage::CreateReportImage(report, sizeof report, page.block.c_str(), kImageSize, kImageWidth, kImageHeight, 300,
                                    OS_IMAGEFORMAT_RGB24, 0, 0, OS_IMAGECOMPRESSION_NONE, true);
        for (auto _ : state) {
            if (image.Create(page.file.c_str(), report, false, false, format, OS_IMAGEMULTIPAGE_NONE, direct, false, 0,
                             nullptr, nullptr, nullptr, false, false, false) != OS_STS_SUCCESS)
                state.SkipWithError("no file");
            state.PauseTiming();
            unlink(page.file.c_str());
            state.ResumeTiming();
        }
    }
    OsServicesStop();
    std::filesystem::remove_all("/var/suitebench");
}

}  // namespace

BENCHMARK(ImagePlainWrite)->Name("image/plain write of 25 MB")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(ImageCreate, tiff, OS_IMAGEFILEFORMAT_TIFF, false)
    ->Name("image/TIFF of 25 MB")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(ImageCreate, direct, OS_IMAGEFILEFORMAT_TIFF, true)
    ->Name("image/TIFF of 25 MB, plain file")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(ImageCreate, bmp, OS_IMAGEFILEFORMAT_BMP, false)
    ->Name("image/BMP of 25 MB")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
