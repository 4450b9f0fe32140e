/*
 * Exercises the file through which processes announce their scanners to one another. An owner puts
 * an entry into one or more slots with Add or the constructor and takes it out with Remove; a
 * reader polls and gets a document of what changed since its last poll. The helpers turn that
 * document into short texts such as "added 1", so the tests compare plain lists. Each reader keeps
 * its own memory of what it was told, which is why the tests use one reader across several polls.
 * The services have to run before a list is made.
 */
#include <gmock/gmock.h>
#include <signal.h>
#include <unistd.h>

#include <condition_variable>
#include <filesystem>
#include <mutex>

#include "os/usb/lists/os_cosusbpnplist.h"
#include "os/usb/os_usbinfo.h"
#include "os/usb/os_usbtext.h"
#include "tests/support/common/command.h"
#include "tests/support/common/process.h"
#include "tests/support/framework/program.h"
#include "tests/usb/lists.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::string PnpEntry(const std::string& serialnumber, EOSUSBWIRE wire = OS_USBWIRE_USB)
{
    return ListsPnpEntry(ListsScanner(wire, serialnumber));
}

// The poll must succeed even when nothing changed; the document is then empty. The size limits how
// much one poll can tell, which some tests use on purpose.
std::string PnpDocument(COsUsbPnpList& reader, bool force = true, unsigned size = COsUsbPnpList::kPollSize)
{
    std::vector<char> document(size);
    EXPECT_EQ(reader.Poll(document.data(), size, force, /*quiet=*/false), OS_STS_SUCCESS);
    return document.data();
}

// As "added 1".
std::vector<std::string> PnpChangesOf(const std::string& document)
{
    // An empty document is no XML, so it is let through before the check.
    EXPECT_TRUE(document.empty() || ListsIsXml(document)) << document;
    std::vector<std::string> changes;
    for (const std::string_view device : OsUsbElements(document, "device"))
        changes.push_back(OsUsbElement(device, "pnp") + " " + OsUsbElement(device, "serialnumber"));
    return changes;
}

std::vector<std::string> PnpChanges(COsUsbPnpList& reader, bool force = true, unsigned size = COsUsbPnpList::kPollSize)
{
    return PnpChangesOf(PnpDocument(reader, force, size));
}

// Polls whenever its monitor calls, and only then.
class PnpWatcher {
public:
    // Passes this object as the context of the monitor, from which the static callback finds its
    // way back.
    PnpWatcher() { EXPECT_EQ(m_reader.MonitorStart(Changed, this), OS_STS_SUCCESS); }

    // Returns when enough changes have come or when patience runs out. A timeout is not reported
    // here but shows as a list that is too short. The exchange leaves the store empty, so the next
    // call sees just the later changes.
    std::vector<std::string> Await(size_t count)
    {
        std::unique_lock lock(m_mutex);
        m_heard.wait_for(lock, std::chrono::milliseconds(kTestPatienceMs), [&] { return m_changes.size() >= count; });
        return std::exchange(m_changes, {});
    }

    // Polls without a call from the monitor, for changes that nobody announces, such as the death
    // of an owner.
    std::vector<std::string> PollNow()
    {
        const std::lock_guard lock(m_mutex);
        Poll();
        return std::exchange(m_changes, {});
    }

private:
    // The callback gets just the monitor, so it asks it for the context given to MonitorStart. It
    // stores the changes under the mutex and then wakes Await.
    static EOSSTS Changed(void* monitor)
    {
        void* context = nullptr;
        static_cast<COsFile*>(monitor)->MonitorGetInfo(nullptr, nullptr, 0, nullptr, nullptr, &context, nullptr);
        PnpWatcher& watcher = *static_cast<PnpWatcher*>(context);
        const std::lock_guard lock(watcher.m_mutex);
        watcher.Poll();
        watcher.m_heard.notify_all();
        return OS_STS_SUCCESS;
    }

    // The caller has to hold m_mutex, because the monitor's callback and the test's own thread
    // both use the reader and the store.
    void Poll()
    {
        for (const std::string& change : PnpChanges(m_reader))
            m_changes.push_back(change);
    }

    // Declared before the reader. Members are destroyed in reverse order, so the reader and its
    // monitor go while the mutex and the store still exist.
    std::mutex m_mutex;
    std::condition_variable m_heard;
    std::vector<std::string> m_changes;
    COsUsbPnpList m_reader;
};

TEST(PnpListProcesses, AWatcherHearsOfEachAndOfADeadOneOnce)
{
    const OsTestInstallation installation;
    OsTestProcess first([] {
        const OsTestServices services;
        const COsUsbPnpList one(nullptr, PnpEntry("1").c_str());
        pause();
    });
    OsTestProcess second([] {
        const OsTestServices services;
        const COsUsbPnpList two(nullptr, PnpEntry("2", OS_USBWIRE_ETHER).c_str());
        const COsUsbPnpList three(nullptr, PnpEntry("3", OS_USBWIRE_WIFI).c_str());
        // The temporary is made and destroyed within this statement, while two and three still
        // hold entries in the same process.
        COsUsbPnpList();  // its close must not cost the others their slots
        pause();
    });
    const OsTestServices services;
    PnpWatcher watcher;
    first.Go();
    EXPECT_THAT(watcher.Await(1), ElementsAre("added 1"));
    second.Go();
    EXPECT_THAT(watcher.Await(2), ElementsAre("added 2", "added 3"));

    // The killed process runs no destructor, so its entry stays in the file and the reader has to
    // notice that the owner is dead. The wait makes sure that the process is gone before the poll.
    kill(first.Pid(), SIGKILL);
    first.Wait();
    EXPECT_THAT(watcher.PollNow(), ElementsAre("removed 1"));
    EXPECT_THAT(watcher.PollNow(), IsEmpty());

    COsUsbPnpList own;
    int slot = 0;
    ASSERT_EQ(own.Add(PnpEntry("4").c_str(), &slot), OS_STS_SUCCESS);
    // Slot 0 holds the header, so 1 is the first slot for entries. It belonged to the killed
    // process and is now used again.
    EXPECT_EQ(slot, 1);
    EXPECT_THAT(watcher.Await(1), ElementsAre("added 4"));
    own.UpdateEvents(slot, nullptr, "<events>scan</events>");
    EXPECT_THAT(watcher.Await(1), ElementsAre("events 4"));
    own.Remove();
    EXPECT_THAT(watcher.Await(1), ElementsAre("removed 4"));
}

class PnpList : public testing::Test {
protected:
    // The owners live on the heap, so a returned reference stays valid when the vector grows. An
    // entry stays announced until its owner is removed or the test ends.
    COsUsbPnpList& Announce(const std::string& entry)
    {
        return *m_owners.emplace_back(std::make_unique<COsUsbPnpList>(nullptr, entry.c_str()));
    }

    OsTestInstallation m_installation;
    OsTestServices m_services{0};
    const std::string m_path = m_installation.Var("/common/pnp.list");
    // Declared last and therefore destroyed first, while the services and the installation are
    // still there.
    std::vector<std::unique_ptr<COsUsbPnpList>> m_owners;
};

TEST_F(PnpList, KeepsItsLayout)
{
    const COsUsbPnpList reader;
    // Making a reader is enough to create the file with its header.
    EXPECT_EQ(std::filesystem::file_size(m_path), 4097u);
    Announce(PnpEntry("1"));
    const std::string bytes = OsTestInstallation::Read(m_path);
    // A slot is 8 bytes for the lock and 4096 for the text, 4104 in all. The header and one entry
    // make 2 * 4104 = 8208 bytes, and the entry's text begins at 4104 + 8 = 4112.
    ASSERT_EQ(bytes.size(), 8208u);
    EXPECT_STREQ(&bytes[8], "<header><version>1</version><slotsize>4096</slotsize><locksize>8</locksize></header>");
    EXPECT_EQ(&bytes[4112], PnpEntry("1"));
}

TEST_F(PnpList, LeavesADamagedFileAloneAndUnlocked)
{
    // The first header has none of the expected elements; the others have one unusable value each:
    // the version, a slot size too small, one too large, and the lock size.
    for (const std::string header : {"short", "<version>0</version><slotsize>4096</slotsize><locksize>8</locksize>",
                                     "<version>1</version><slotsize>511</slotsize><locksize>8</locksize>",
                                     "<version>1</version><slotsize>4000000000</slotsize><locksize>8</locksize>",
                                     "<version>1</version><slotsize>4096</slotsize><locksize>7</locksize>"}) {
        // The eight zero bytes stand where the lock of the first slot lies, so the header text
        // begins at its usual place and is judged by its content alone.
        const std::string bytes = std::string(8, 0) + header;
        OsTestInstallation::Write(m_path, bytes);
        COsUsbPnpList one;
        COsUsbPnpList other;
        char document[64];
        EXPECT_EQ(one.Add(PnpEntry("1").c_str()), OS_STS_FAIL) << header;
        EXPECT_EQ(other.Poll(document, sizeof document, true, false), OS_STS_FAIL);
        EXPECT_EQ(one.IsResourceAvailable("x"), OS_STS_BUSY);
        // None of the calls may repair or overwrite a file they do not understand.
        EXPECT_EQ(OsTestInstallation::Read(m_path), bytes);
    }
}

TEST_F(PnpList, PutsALongEntryAtTheEnd)
{
    COsUsbPnpList reader;
    // Leaves slot 1 free, which is too small for the entry of two slots that follows.
    Announce(PnpEntry("1")).Remove();
    std::string entry = PnpEntry("2");
    // Spaces before the usb element stretch the text to exactly 8192 characters, which fills two
    // slots.
    entry.insert(entry.find("<usb>"), 2 * 4096 - entry.size(), ' ');  // no room for an end zero
    int slot = 0;
    COsUsbPnpList owner;
    ASSERT_EQ(owner.Add(entry.c_str(), &slot), OS_STS_SUCCESS);
    EXPECT_EQ(slot, 2);
    Announce(PnpEntry("3"));
    Announce(PnpEntry("4"));
    // Changes come in the order of the slots, not of the announcements: 3 took the free slot 1, 2
    // has the slots 2 and 3, and 4 follows behind them.
    EXPECT_THAT(PnpChanges(reader), ElementsAre("added 3", "added 2", "added 4"));
    // The entry already fills its slots to the last byte, so there is no room for events.
    EXPECT_EQ(owner.UpdateEvents(slot, nullptr, "<events></events>"), OS_STS_FAIL);
    owner.Remove();
    EXPECT_THAT(PnpChanges(reader), ElementsAre("removed 2"));
}

TEST_F(PnpList, RefusesAnEntryWhenItIsFull)
{
    // Counted in slots, the header and eight entries of 60 take 481. Another 60 do not fit, but 47
    // do and bring the file to 528, after which even a tiny entry is refused.
    const std::string sixty(60 * 4096, 'x');
    for (int owner = 0; owner < 8; ++owner)
        Announce(sixty);
    COsUsbPnpList last;
    // The refused entry must leave no slots taken, or the 47 that follow would not fit.
    EXPECT_EQ(last.Add(sixty.c_str()), OS_STS_FAIL);
    Announce(sixty.substr(0, 47 * 4096));
    EXPECT_EQ(last.Add("<device></device>"), OS_STS_FAIL);
    EXPECT_EQ(std::filesystem::file_size(m_path), COsUsbPnpList::kMaxSlots * 4104u);
}

TEST_F(PnpList, ReportsAScannerGoneOnlyWithItsLastOwner)
{
    COsUsbPnpList reader;
    COsUsbPnpList& one = Announce(PnpEntry("1", OS_USBWIRE_STATICIP));
    COsUsbPnpList& other = Announce(PnpEntry("1", OS_USBWIRE_STATICIP));
    EXPECT_THAT(PnpChanges(reader), ElementsAre("added 1"));
    // The result is dropped; this poll brings the reader up to date with both owners before one of
    // them leaves.
    PnpChanges(reader);
    one.Remove();
    EXPECT_THAT(PnpChanges(reader), IsEmpty());
    other.Remove();
    EXPECT_THAT(PnpChanges(reader), ElementsAre("removed 1"));
}

TEST_F(PnpList, TellsNextTimeWhatDidNotFit)
{
    COsUsbPnpList reader;
    for (const char* const serialnumber : {"1", "2", "3"})
        Announce(PnpEntry(serialnumber));
    // Room for two entries and some frame around them. The third must not be marked as told, so
    // the next poll brings it.
    const unsigned size = 2 * PnpEntry("1").size() + 100;
    EXPECT_THAT(PnpChanges(reader, true, size), ElementsAre("added 1", "added 2"));
    EXPECT_THAT(PnpChanges(reader, true, size), ElementsAre("added 3"));
}

TEST_F(PnpList, TellsOnlyOfFlatbedsWithoutForce)
{
    COsUsbPnpList reader;
    Announce(PnpEntry("1"));
    Announce(ListsPnpEntry(ListsFlatbed("a")));
    Announce(ListsPnpEntry(ListsFlatbed("b")));
    // The scanner 1 is announced but left out without force. The two flatbeds are told, each with
    // a resource element.
    const std::string document = PnpDocument(reader, /*force=*/false);
    EXPECT_THAT(PnpChangesOf(document), ElementsAre("added f-a", "added f-b"));
    EXPECT_EQ(OsUsbElements(document, "resource").size(), 2u);
    EXPECT_THAT(PnpChanges(reader, /*force=*/false), IsEmpty());
}

TEST_F(PnpList, AnswersQuestions)
{
    // The answer for a flatbed goes through three states: not found before it is announced,
    // success while it is free, and busy once a scanner's entry names it as its own.
    COsUsbPnpList reader;
    EXPECT_EQ(reader.IsResourceAvailable("usb-f-a"), OS_STS_FILE_NOTFOUND);
    Announce(ListsPnpEntry(ListsFlatbed("a")));
    EXPECT_EQ(reader.IsResourceAvailable("usb-f-a"), OS_STS_SUCCESS);
    char entry[1024];
    // Without a record the entry is built from the single values. The last one, usb-f-a, is the
    // device file name of the flatbed announced above and ties the two together.
    BuildPnpListEntry(entry, sizeof entry, nullptr, "Demo", "Demo", "adf", "usb-B2", "B2", "Flat", "flatbedaccessory",
                      "usb-f-a");
    Announce(entry);
    EXPECT_EQ(reader.IsResourceAvailable("usb-f-a"), OS_STS_BUSY);

    // The numbers stand one behind the other, each with an end zero, and one more zero ends the
    // list: 4 + 3 + 1 = 8 bytes, an exact fit. The comparison names the length because a plain C
    // string would stop at the first zero.
    char numbers[8];
    reader.PnpGetSerialNumbers(numbers, sizeof numbers);
    EXPECT_EQ(std::string(numbers, sizeof numbers), std::string("f-a\0B2\0\0", 8));

    OsUsbInfo found{};
    Announce(PnpEntry("7", OS_USBWIRE_ETHER)).Find(&found, nullptr, /*own=*/true);
    EXPECT_STREQ(found.szMdnsName, "demo-7.local");
    EXPECT_EQ(found.eossockettls, OS_SOCKETTLS_ON);
    // A search needs both the serial number and the wire to match: 7 on Ethernet is found, while 8
    // on Ethernet and 7 on WiFi are not.
    for (const auto& [wanted, status] : {std::pair{OsUsbInfo{ListsScanner(OS_USBWIRE_ETHER, "7")}, OS_STS_SUCCESS},
                                         {{ListsScanner(OS_USBWIRE_ETHER, "8")}, OS_STS_FILE_NOTFOUND},
                                         {{ListsScanner(OS_USBWIRE_WIFI, "7")}, OS_STS_FILE_NOTFOUND}})
        EXPECT_EQ(reader.Find(&found, &wanted, /*own=*/false), status);
    EXPECT_EQ(found.eosusbstate, OS_USBSTATE_FOUND);
}

}  // namespace
