// The transport on USB, beside a client with bare libusb. Both take turns with the same scanner.

#include <libusb-1.0/libusb.h>

#include "bench/transport/rows.h"
#include "sim/scanner/pipes.h"
#include "tests/usb/transport.h"

namespace {

constexpr size_t kUsbStream = 64 << 20;
// A stream of 64 MiB takes 4096 transfers of this size.
constexpr int kUsbChunk = 16384;
constexpr int kUsbRounds = 3;

// Makes the requests that the transport makes, and checks nothing.
class BareClient {
public:
    BareClient()
    {
        libusb_init(&m_context);
        m_handle = libusb_open_device_with_vid_pid(m_context, kScannerVendor, kScannerProduct);
        int configuration = 0;
        libusb_get_configuration(m_handle, &configuration);
        libusb_claim_interface(m_handle, 0);
        // The three texts overwrite one another in the buffer: the requests count here, not their
        // answers.
        for (const uint8_t text : {1, 2, 3})
            libusb_get_string_descriptor_ascii(m_handle, text, m_buffer, 256);
        // Comes last, so that a constructed client holds the lock, as the transport does after
        // Open.
        Exchange("<task><resourcelock><userid>me</userid></resourcelock></task>");
    }
    ~BareClient()
    {
        // The unlock still needs the claimed interface. After it, things are given back in the
        // reverse order of the constructor, the context last.
        Exchange("<task><resourceunlock></resourceunlock></task>");
        libusb_release_interface(m_handle, 0);
        libusb_close(m_handle);
        libusb_exit(m_context);
    }

    void Transfer(Pipe pipe, int size)
    {
        int count = 0;
        // The endpoint's address carries the direction, so one call serves both ways. kPipes is
        // indexed by the value of the pipe and must keep the order of the enum. The limit is 10 s,
        // and a short transfer passes, as count is not looked at.
        ASSERT_EQ(libusb_bulk_transfer(m_handle, kPipes[static_cast<int>(pipe)].endpoint, m_buffer, size, &count, 10000), 0);
    }

private:
    void Exchange(const std::string& task)
    {
        // copy returns the length without a terminating zero. The reply then overwrites the task
        // in the same buffer.
        Transfer(Pipe::LockOut, task.copy(reinterpret_cast<char*>(m_buffer), sizeof m_buffer));
        Transfer(Pipe::LockIn, 2048);
    }

    libusb_context* m_context = nullptr;
    libusb_device_handle* m_handle = nullptr;
    unsigned char m_buffer[kUsbChunk];
};

TEST(Transport, Usb)
{
    // Stands first because it may begin the program anew, and whatever came before it would be
    // done twice.
    OsTestScanner::Preload();
    const OsTestInstallation installation;
    OsTestScanner scanner(installation, {.usb = true});
    const TransportServices services(/*debug=*/0);
    const std::string stream = "stream imagefront " + std::to_string(kUsbStream);

    std::vector<unsigned char> buffer(kImageMessageBytes);
    // A client of its own for each round, gone at the return, because the other side must claim
    // the same interface next. Opening and ordering the stream are not timed.
    const auto ours = [&] {
        TransportClient client;
        EXPECT_EQ(client.Open(), OS_STS_SUCCESS);
        scanner.Do(stream);
        return BenchMs(kUsbStream / buffer.size(), [&] {
            ASSERT_EQ(client.usb.Ioctl(OS_USBIOCTL_IMAGEFRONT, nullptr, 0, buffer.data(), buffer.size(), nullptr, 0), 0);
        });
    };
    const auto bare = [&] {
        BareClient client;
        scanner.Do(stream);
        return BenchMs(kUsbStream / kUsbChunk, [&] { client.Transfer(Pipe::ImageFront, kUsbChunk); });
    };
    BenchRow("read 64 MiB over USB", 1, "at most 1.11", ours, bare, kUsbRounds);

    // Larger than any real time, so the first round replaces it.
    double closing = 1e9;
    BenchRow(
        "from construction to locked, USB", 1, "at most 1.5, plus 100 ms",
        [&] {
            // The optional lets construction and destruction be timed apart. The closing keeps its
            // own best value and is not in the time returned.
            std::optional<TransportClient> client;
            const double ms = BenchMs(1, [&] { EXPECT_EQ(client.emplace().Open(), OS_STS_SUCCESS); });
            closing = std::min(closing, BenchMs(1, [&] { client.reset(); }));
            return ms;
        },
        [&] {
            std::optional<BareClient> client;
            return BenchMs(1, [&] { client.emplace(); });
        });
    printf("%-36s %9.3f ms (below 50)\n", "close and destroy, USB", closing);
}

}  // namespace
