// Raises events on a CDevImpl and fetches them again the way a front end does. Raise stores an
// event through SetDriverEvent; Get fetches the waiting ones through GetDriverEvent and shortens
// the XML reply to a line of text that a test can compare. Whether an event gets through depends
// on shared state: the driver state in the log object, two switches on the device, and
// configuration keys of the database. The fixture sets this up so that image events pass, and
// tests then change one condition at a time.
#define OS_UNIT "test"
// Driver events: what reaches the front end, what is dropped, and in which order.

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "dev/dev_cdevimpl.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxmltask.h"
#include "tests/support/driver/database.h"

namespace {

class DriverEvents : public testing::Test {
protected:
    // An image event needs both: a running scan and the permission to report images.
    DriverEvents()
    {
        g_poslog->SetDsState(DRV_STATE_SCANNING);
        m_device.AllowNotifyImageAvailable(true);
    }

    EOSSTS Raise(EDEVEVENT event, const char* text = nullptr, const char* name = nullptr)
    {
        return m_device.SetDriverEvent(event, text, kDevNoModule, name);
    }

    // What a get of the list reports: "event(value)" each, or "fail".
    std::string Get()
    {
        COsXmlTask task(nullptr, 65536);
        const EDEVSTS status = m_device.GetDriverEvent(&task);
        EXPECT_FALSE(task.IsError(false));
        const std::string reply = task.GetTaskBuffer();
        // The returned status and the one written into the reply must agree, since a front end may
        // go by either.
        EXPECT_EQ(status == DEV_STS_SUCCESS, reply.find("<status>success</status>") != reply.npos) << reply;
        if (status != DEV_STS_SUCCESS)
            return "fail";
        // Moves the position behind the opening tag, whose length is the name plus two brackets,
        // and returns the text up to the closing tag. The position stays at that text, so the next
        // search goes on from there.
        const auto cut = [&reply](const std::string& element, size_t& at) {
            at = reply.find("<" + element + ">", at) + element.size() + 2;
            return reply.substr(at, reply.find("</" + element + ">", at) - at);
        };
        std::string events;
        for (size_t at = 0; (at = reply.find("<eventitem>", at)) != reply.npos;) {
            // Taken in a statement of its own, because both cuts move the same position and the
            // operands of + may be evaluated in either order.
            const std::string event = cut("event", at);
            events += event + "(" + cut("value", at) + ") ";
        }
        return events;
    }

    OsTestInstallation m_installation;
    OsTestDriverServices m_services;
    OsTestDatabase m_database{""};
    CDevImpl m_device{m_database.Get(), nullptr, nullptr, nullptr, nullptr, nullptr};
};

TEST_F(DriverEvents, ComeOldestFirstAndOnce)
{
    Raise(DEV_EVENT_DEVICEBUTTON, "3", "adf");
    Raise(DEV_EVENT_LAMPSWARMING, "30");
    Raise(DEV_EVENT_IMAGEAVAILABLE);
    EXPECT_EQ(Get(), "devicebutton(3) lampswarming(30) imageavailable() ");
    // Fetching empties the list, and a get without waiting events reports failure.
    EXPECT_EQ(Get(), "fail");
}

TEST_F(DriverEvents, HandOnChangeDocumentsAsTheyStand)
{
    Raise(DEV_EVENT_PNPCHANGE, "<pnpchange><action>add</action></pnpchange>");
    COsXmlTask task(nullptr, 65536);
    ASSERT_EQ(m_device.GetDriverEvent(&task), DEV_STS_SUCCESS);
    const std::string reply = task.GetTaskBuffer();
    // The change document follows an empty value element and isn't escaped into it, so the whole
    // reply has to be searched instead of calling Get.
    const size_t value = reply.find("<value></value>");
    ASSERT_NE(value, reply.npos) << reply;
    EXPECT_NE(reply.find("<pnpchange><action>add</action></pnpchange>", value), reply.npos);
}

TEST_F(DriverEvents, AreDroppedWhenNobodyWantsThem)
{
    // The first get shows what passes at once, the second what was merely held back. With the
    // scanner offline, the image event is missing at first and comes with the second get; after an
    // online event it comes at once, in its place between button and lamp.
    const struct {
        const char* what;
        std::function<void()> prepare;
        const char* reported;
        const char* later = "fail";
    } cases[] = {
        {"images before they are allowed", [this] { m_device.AllowNotifyImageAvailable(false); },
         "devicebutton(1) lampswarming(5) "},
        {"all but buttons and the connection during an internal scan", [this] { m_device.SkipSendingEvent(true); },
         "devicebutton(1) "},
        {"images when no scan runs", [] { g_poslog->SetDsState(DRV_STATE_HELD); }, "devicebutton(1) lampswarming(5) "},
        {"images when the scanner is gone, at first", [this] { Raise(DEV_EVENT_DEVICEOFFLINE); },
         "deviceoffline() devicebutton(1) lampswarming(5) ", "imageavailable() "},
        {"but not when it has come back",
         [this] {
             Raise(DEV_EVENT_DEVICEOFFLINE);
             Raise(DEV_EVENT_DEVICEONLINE);
         },
         "deviceoffline() deviceonline() devicebutton(1) imageavailable() lampswarming(5) "},
    };
    for (const auto& each : cases) {
        // The rows share one device and one log object, so the changes of the row before are
        // undone before this row makes its own.
        m_device.AllowNotifyImageAvailable(true);
        m_device.SkipSendingEvent(false);
        g_poslog->SetDsState(DRV_STATE_SCANNING);
        each.prepare();
        EXPECT_EQ(Raise(DEV_EVENT_DEVICEBUTTON, "1", "adf"), 0);
        // A dropped event is reported as success too, so the caller can't tell that it went
        // nowhere.
        EXPECT_EQ(Raise(DEV_EVENT_IMAGEAVAILABLE), 0);
        EXPECT_EQ(Raise(DEV_EVENT_LAMPSWARMING, "5"), 0);
        EXPECT_EQ(Get(), each.reported) << each.what;
        EXPECT_EQ(Get(), each.later) << each.what;
    }
}

TEST_F(DriverEvents, TellOfAnEmptyFeederUnlessTheFlatbedIsNext)
{
    for (const bool goeson : {true, false}) {
        // Needs a device of its own, because the callback that says whether scanning goes on is
        // given to the constructor.
        CDevImpl device(
            m_database.Get(), nullptr, nullptr,
            goeson ? [](void*) { return OS_STS_SUCCESS; } : [](void*) { return OS_STS_FAIL; }, nullptr, nullptr);
        device.AllowNotifyImageAvailable(true);
        device.m_pod->scan.adftoflatbed = true;
        device.SetDriverEvent(DEV_EVENT_IMAGEAVAILABLE, nullptr, kDevNoModule, nullptr);
        // If the callback succeeds, the event is swallowed and the first slot stays unused; if it
        // fails, the event is stored there.
        EXPECT_EQ(device.m_pod->events.slots[0].kind, goeson ? DEV_EVENT_UNDEFINED : DEV_EVENT_IMAGEAVAILABLE);
    }
}

TEST_F(DriverEvents, TellATwainApplicationOfImagesOncePerScanRequest)
{
    // Together these describe a TWAIN application that has requested a scan and hasn't been told
    // of an image yet.
    for (const auto& [key, value] : std::vector<std::pair<const char*, const char*>>{{"callername", "twain"},
                                                                                     {"state-uimode", "scan"},
                                                                                     {"state-requestscan", "true"},
                                                                                     {"state-imageavailablesent", ""}})
        m_database->ConfigSetString(key, value, DB_CONFIGTARGET_MODEL);
    ASSERT_EQ(m_database->ForceCurrentLongFromId(DB_ID_XFERCOUNT, 1), 0);

    Raise(DEV_EVENT_IMAGEAVAILABLE);
    EXPECT_EQ(Get(), "imageavailable() ");
    Raise(DEV_EVENT_IMAGEAVAILABLE);
    // Empty rather than "fail": the get succeeds but lists no event, since the first one has
    // already been reported.
    EXPECT_EQ(Get(), "");
    // Clearing the mark lets the next image event through again.
    m_database->ConfigSetString("state-imageavailablesent", "", DB_CONFIGTARGET_MODEL);
    Raise(DEV_EVENT_IMAGEAVAILABLE);
    EXPECT_EQ(Get(), "imageavailable() ");
}

TEST_F(DriverEvents, StartAfreshWhenNobodyFetchedThem)
{
    for (int i = 0; i < kDevEventSlots; ++i)
        ASSERT_EQ(Raise(DEV_EVENT_DEVICEBUTTON, "1", "adf"), 0);
    // With every slot taken, the new event fails, and the waiting ones are discarded with it, so
    // the next get finds nothing.
    EXPECT_EQ(Raise(DEV_EVENT_DEVICEOFFLINE), 1);
    EXPECT_EQ(Get(), "fail");
}

TEST_F(DriverEvents, ComeFromTheButtonsOfTheModule)
{
    char self[32];
    // The callback is static and learns which device is meant from this address, which the
    // document carries as text.
    COsString::PtrToStr(self, sizeof self, &m_device);
    const auto document = [&](const char* name, const std::string& owner, const char* button) {
        return std::string("<callback><callbackname>") + name + "</callbackname><userargumentptr>" + owner +
               "</userargumentptr><button>" + button + "</button></callback>";
    };
    // Each document has a single defect: another callback name, no owner or no button. None of
    // them may raise an event.
    for (const std::string& refused :
         {document("otherevent", self, "1"), document("buttonevent", "", "1"), document("buttonevent", self, "")})
        CDevImpl::CallBackButtonEventAdf(const_cast<char*>(refused.c_str()));
    CDevImpl::CallBackButtonEventAdf(nullptr);
    EXPECT_EQ(Get(), "fail");
    // The temporary string lives until the end of the full expression, so its buffer stays valid
    // during the call.
    CDevImpl::CallBackButtonEventAdf(document("buttonevent", self, "7").data());
    EXPECT_EQ(Get(), "devicebutton(7) ");
}

}  // namespace
