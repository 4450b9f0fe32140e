// Applications as users have them: they load the driver, unload it and load it again, and not all of them are tidy.

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <chrono>
#include <clocale>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>

#include "tests/application/application.h"

namespace {

// RTLD_NOLOAD makes dlopen give a handle only when the library is already in the process, so
// asking never loads the driver itself.
bool IsLoaded()
{
    void* const driver = dlopen(kDriver, RTLD_LAZY | RTLD_NOLOAD);
    // A successful dlopen adds a reference even with RTLD_NOLOAD. Without this dlclose the
    // question itself would keep the driver loaded, and later checks would fail.
    if (driver)
        dlclose(driver);
    return driver;
}

constexpr char kEvents[] = "DeviceEvent";
constexpr char kListen[] = "<interfaceopen><register><callbackname>events</callbackname></register></interfaceopen>";

TEST_F(Application, OpensAndClosesEventsAndScanningInEitherOrder)
{
    // The two lowest bits of the number choose the order: bit 0 opens events first, bit 1 closes
    // them first. Order 2, for example, opens scanning and then events, and closes events and then
    // scanning.
    for (const int order : {0, 1, 2, 3}) {
        Driver driver;
        // The same command succeeds below once events are open, so the refusal here comes from the
        // missing open.
        EXPECT_EQ(driver.Status("<registerbegin></registerbegin>", kEvents), "fail");
        const bool eventsopenfirst = order & 1;
        const bool eventsclosefirst = order & 2;
        for (const bool events : {eventsopenfirst, !eventsopenfirst})
            EXPECT_EQ(events ? driver.Status(kListen, kEvents) : driver.Status("<interfaceopen></interfaceopen>"),
                      "success");
        EXPECT_EQ(driver.Status("<registerbegin></registerbegin>", kEvents), "success");
        // Each side gets a command just before it is closed. In the second round the other side is
        // closed already, which shows that closing one leaves the other in working order.
        for (const bool events : {eventsclosefirst, !eventsclosefirst}) {
            EXPECT_EQ(driver.Status(events ? "<registerend></registerend>" : "<sessionbegin></sessionbegin>",
                                    events ? kEvents : "DriverEntry"),
                      "success")
                << order;
            EXPECT_EQ(driver.Status("<interfaceclose/>", events ? kEvents : "DriverEntry"), "success") << order;
        }
    }
    EXPECT_FALSE(IsLoaded());
}

TEST_F(Application, HoldsNothingAfterARefusedOpenOfEvents)
{
    // The temporary Driver is gone at the end of the statement, so the next line already sees the
    // state after unloading. The request is refused because it lacks the register element that
    // kListen has.
    EXPECT_EQ(Driver().Status("<interfaceopen></interfaceopen>", kEvents), "fail");
    EXPECT_FALSE(IsLoaded());
    // Even the complete request fails without this library, and the failure must leave no
    // reference behind either.
    std::filesystem::remove(m_installation.Opt("/zor_pilvo/lib/deviceevent.so"));
    EXPECT_EQ(Driver().Status(kListen, kEvents), "fail");
    EXPECT_FALSE(IsLoaded());
}

TEST_F(Application, LoadsTheDriverAgain)
{
    const size_t threads = Threads();
    for (int load = 1; load <= 2; ++load) {
        SCOPED_TRACE(load);
        {
            Driver driver;
            EXPECT_EQ(driver.Status("<interfaceopen></interfaceopen>"), "success");
            EXPECT_EQ(driver.Status("<sessionbegin></sessionbegin>"), "success");
            EXPECT_EQ(driver.Status("<scanbegin></scanbegin>"), "success");
            int images = 0;
            std::string word;
            // These three words mean that the scan goes on. Whatever else comes ends the loop, an
            // error too, and the check for "endofoutput" below then shows the word.
            while ((word = driver.Status("<getoutput></getoutput>")) == "success" || word == "noimageready" ||
                   word == "endofsheet") {
                if (word == "success") {
                    ++images;
                    const std::string name = driver.Element("imagefilename");
                    EXPECT_EQ(driver.Status("<imageend><imagefilename>" + name + "</imagefilename></imageend>"), "success");
                }
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
            EXPECT_EQ(word, "endofoutput");
            EXPECT_EQ(images, 4);
            EXPECT_EQ(driver.Status("<interfaceclose></interfaceclose>"), "success");
            // Counted while the driver is still loaded: closing the interface has to end its
            // threads, not the unloading.
            EXPECT_EQ(Threads(), threads);
        }
        EXPECT_FALSE(IsLoaded());
    }
}

// Who couldn't open the scanner, or forgets to close it, just goes. Threads of the driver may run at that moment.
TEST_F(Application, MayUnloadTheDriverWithoutClosingIt)
{
    const size_t threads = Threads();
    SetScript("answer interfaceopen busy\nsheets 2\n");
    // Each attempt unloads the driver right after the refusal, without interfaceclose.
    for (int attempt = 0; attempt < 3; ++attempt)
        EXPECT_EQ(Driver().Status("<interfaceopen></interfaceopen>"), "busy");
    SetScript("sheets 2\n");
    {
        Driver driver;
        EXPECT_EQ(driver.Status("<interfaceopen></interfaceopen>"), "success");
        EXPECT_EQ(driver.Status("<sessionbegin></sessionbegin>"), "success");
        EXPECT_EQ(driver.Status("<scanbegin></scanbegin>"), "success");
    }
    {
        Driver driver;
        // The scan begun by the Driver before is still open, hence "invalidstate" instead of
        // "success". A close through the new Driver ends it, and only then does the library leave
        // the process.
        EXPECT_EQ(driver.Status("<interfaceopen></interfaceopen>"), "invalidstate");
        EXPECT_EQ(driver.Status("<interfaceclose></interfaceclose>"), "success");
        EXPECT_EQ(Threads(), threads) << "the forgotten scan has ended, too";
    }
    EXPECT_FALSE(IsLoaded());
}

// In Turkish the small letter of I is another one than i, and numbers have a comma.
TEST_F(Application, MayHaveAnyLocale)
{
    // The locale is built into a folder of the test, so the computer needn't have Turkish set up.
    const std::string folder = m_installation.Var("/locales");
    std::filesystem::create_directory(folder);
    if (system(("localedef -i tr_TR -f UTF-8 " + folder + "/tr_TR.UTF-8 >/dev/null 2>&1").c_str()) != 0)
        GTEST_SKIP() << "the package locales isn't installed";
    // Has to come before setlocale, which looks for the locale's files in this folder.
    setenv("LOCPATH", folder.c_str(), 1);
    ASSERT_TRUE(setlocale(LC_ALL, "tr_TR.UTF-8"));

    SetScript("inquiry everything\nsheets 2\n");
    Driver driver;
    EXPECT_EQ(driver.Status("<interfaceopen></interfaceopen>"), "success");
    EXPECT_EQ(driver.Status("<sessionbegin></sessionbegin>"), "success");
    EXPECT_EQ(driver.Status("<get><id>imageformat</id></get>"), "success");
    EXPECT_EQ(driver.Element("text"), "<![CDATA[Renkli]]>") << "the user's language stays";
    EXPECT_EQ(driver.Status("<interfaceclose></interfaceclose>"), "success");
    // With a null pointer setlocale only asks. The driver must not have changed the locale of the
    // whole process.
    EXPECT_STREQ(setlocale(LC_ALL, nullptr), "tr_TR.UTF-8");
}

}  // namespace
