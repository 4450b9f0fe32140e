// Everybody can write the service's folders. What a second user puts there runs nothing, and touches nothing outside them.

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <pwd.h>
#include <signal.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <filesystem>
#include <map>
#include <sstream>
#include <thread>

#include "os/core/os_guards.h"
#include "tests/support/sandbox/sandbox.h"

namespace {

// Opens every file below the data folder as soon as it appears there, if mallory may write it, and keeps it open.
class Holder {
public:
    // Each new file changes names with one of the lent files at once.
    explicit Holder(const std::vector<std::string>& lent = {})
        : m_lent(lent), m_thread([this](const std::stop_token& stop) { Run(stop); })
    {
    }

    // Ends the watch, and writes into all of them. Tells which ones nobody else may write any more.
    std::vector<std::string> Spoil()
    {
        m_thread = {};
        std::vector<std::string> closed;
        for (const auto& [inode, file] : m_files) {
            struct stat status{};
            fstat(file.Get(), &status);
            const std::string path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file.Get()));
            if (!(status.st_mode & S_IWOTH))
                closed.push_back(path);
            const std::string text(std::max<size_t>(status.st_size, 8192), 'x');
            EXPECT_EQ(pwrite(file.Get(), text.data(), text.size(), 0), std::ssize(text)) << path;
        }
        return closed;
    }
    bool Has(ino_t inode) const { return m_files.contains(inode); }

private:
    void Run(const std::stop_token& stop)
    {
        syscall(SYS_setresuid, -1, getpwnam("mallory")->pw_uid, -1);  // of this thread alone
        Watch("/var/pilvo");
        while (!stop.stop_requested()) {
            constexpr int kStopMs = 100;
            pollfd wait = {m_watch.Get(), POLLIN, 0};
            poll(&wait, 1, kStopMs);
            alignas(inotify_event) char events[65536];
            const ssize_t length = read(m_watch.Get(), events, sizeof events);
            for (ssize_t at = 0; at < length;) {
                const auto* const event = reinterpret_cast<const inotify_event*>(events + at);
                const std::string path = m_folders[event->wd] + "/" + event->name;
                if (event->len)
                    Open(path);
                if (!m_lent.empty() && event->mask == IN_CREATE &&
                    renameat2(AT_FDCWD, m_lent.back().c_str(), AT_FDCWD, path.c_str(), RENAME_EXCHANGE) == 0)
                    m_lent.pop_back();
                at += static_cast<ssize_t>(sizeof *event + event->len);
            }
        }
    }

    void Watch(const std::string& folder)
    {
        const int watch = inotify_add_watch(m_watch.Get(), folder.c_str(), IN_CREATE | IN_MOVED_TO | IN_ATTRIB);
        if (watch < 0 || !m_folders.emplace(watch, folder).second)
            return;
        std::error_code error;
        for (const auto& entry : std::filesystem::directory_iterator(folder, error))
            Open(entry.path());
    }

    void Open(const std::string& path)
    {
        struct stat status{};
        if (lstat(path.c_str(), &status) != 0 || m_files.contains(status.st_ino))
            return;
        if (S_ISDIR(status.st_mode))
            Watch(path);
        else if (OsDescriptor file(open(path.c_str(), O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC)); file)
            if (fstat(file.Get(), &status) == 0)
                m_files.emplace(status.st_ino, std::move(file));
    }

    std::vector<std::string> m_lent;
    const OsDescriptor m_watch{inotify_init1(IN_CLOEXEC | IN_NONBLOCK)};
    std::map<int, std::string> m_folders;
    std::map<ino_t, OsDescriptor> m_files;
    std::jthread m_thread;
};

class SecondUser : public testing::TestWithParam<std::string> {
protected:
    using Box = OsTestSandbox;

    SecondUser()
    {
        m_box.AddUser("mallory");
        m_box.StartScanner({"--usb"});
        for (const char* file : {"file", "folder/file", "folder/zor_old/file", "folder/usb.list", "folder/x.pnp.list"})
            m_box.Write(m_victim + file, "precious", GetParam(), 0600);
        m_box.Run(Box::kRoot, {"chown", "-R", GetParam(), m_victim});
        m_before = Victim();
    }

    ~SecondUser() override
    {
        EXPECT_EQ(Victim(), m_before);
        EXPECT_FALSE(std::filesystem::exists("/tmp/harm"));
    }

    std::string Victim()
    {
        std::string facts;
        m_box.Run(Box::kRoot, {"find", m_victim, "-printf", "%p %u %m %s %T@\n"}, &facts);
        return facts;
    }

    void Mallory(const std::string& commands)
    {
        std::string output;
        ASSERT_EQ(m_box.Run("mallory", {"sh", "-ec", "umask 0; cd " + Box::kLists + "..\n" + commands}, &output), 0)
            << output;
    }

    Box m_box;
    const std::string m_victim = "/home/victim/";
    const std::string m_harm = Box::Script("harm", "touch /tmp/harm");
    std::string m_before;
};

TEST_P(SecondUser, NamesNoProgram)
{
    m_box.BindButtons({{1, m_box.Script("scan", "echo $USER >>/tmp/pressed")}});
    const auto service = m_box.StartService(GetParam());
    ASSERT_TRUE(m_box.WaitForRegistration());

    const std::string forged =
        R"({"timestamp":")" + std::to_string(time(nullptr)) + R"(","Event":"1","program":")" + m_harm + "\"}";
    Mallory("rm -f lists/zor_pilvo.events; echo '" + forged + "' >lists/zor_pilvo.events");
    m_box.Tell("press 1");
    ASSERT_TRUE(m_box.WaitForText("/tmp/pressed", "anna\n"));

    Mallory("cd filters; sed s,/run/bin/scan," + m_harm +
            ", zor_pilvo.buttons >his; rm zor_pilvo.buttons; cp his zor_pilvo.buttons");
    ASSERT_TRUE(m_box.WaitForLog("not trusted (check its owner and mode)"));
    m_box.Tell("press 1");
    EXPECT_EQ(service->Stop(SIGTERM), 0);
}

// Whoever wants to can switch on all debugging for the others.
TEST_P(SecondUser, ReadsNobodysEnvironment)
{
    const std::string sections = "Debug=0xffff\nDebugSockets=1\n";
    Mallory(
        "mkdir -p ../debug; for name in velmond zor_pilvo scanpages; do for part in velmond driver device deviceevent "
        "scanpages; do printf '[%s.dsidentity]\n" +
        sections + "' $part >>../debug/${name}_debug.ini; done; done");
    m_box.BindButtons({{1, "/bin/true"}}, GetParam());
    setenv("SECRET", "only-mine-4711", 1);
    const auto service = m_box.StartService(GetParam());
    ASSERT_TRUE(m_box.WaitForRegistration());
    std::string output;
    EXPECT_EQ(m_box.Run(GetParam(), {Box::kScanPages, Box::kDriver, "--out", "/tmp/scans"}, &output), 0) << output;
    EXPECT_EQ(service->Stop(SIGTERM), 0);
    m_box.Run("mallory",
              {"sh", "-c",
               "ls -lR /var/pilvo | grep zoroscfg; "
               // The checkout may lie there, and hold this line.
               "find /var/pilvo /tmp -path '" SUITE_SOURCE_DIR "' -prune -o -path '" SUITE_BUILD_DIR
               "' -prune -o -type f -exec grep -l only-mine-4711 {} +"},
              &output);
    EXPECT_THAT(output, testing::HasSubstr("zoroscfg"));
    EXPECT_THAT(output, testing::Not(testing::HasSubstr("\n/")));
}

// The service logs what it doesn't understand of a message.
TEST_P(SecondUser, AddsNoButtonByLendingTheUsersFileToTheLog)
{
    m_box.BindButtons({{1, "/bin/true"}});
    const auto service = m_box.StartService(GetParam());
    ASSERT_TRUE(m_box.WaitForRegistration());

    const std::string button = "<button><buttonnumber>2</buttonnumber><program>" + m_harm + "</program></button>";
    Mallory(
        "log=$(echo /var/pilvo/velmond/velmond/*/velmond.log); mv filters/zor_pilvo.buttons $log\n"
        "echo '<osipc><message><stale>0</stale><time>2025-01-01 10:00:00.111</time><data><![CDATA[<desktop><action>" +
        button + "</action></desktop>]]></data></message></osipc>' >desktop.xml");
    ASSERT_TRUE(m_box.WaitForLog("unsupported action: " + button));
    Mallory("mv /var/pilvo/velmond/velmond/*/velmond.log filters/zor_pilvo.buttons; echo >>filters/zor_pilvo.filter");
    EXPECT_TRUE(m_box.WaitForLog("not trusted (check its owner and mode)"));
    m_box.Tell("press 2");
    EXPECT_EQ(service->Stop(SIGTERM), 0);
}

TEST_P(SecondUser, NamesNoFolderOutsideTheInstallation)
{
    m_box.BindButtons({{1, "/bin/true"}});
    m_box.Write(Box::kFilters + "zor_pilvo.his.filter",
                "<devicelist><device><group>models</group><devicetype>adf</devicetype><folder>../../tmp/x</folder>"
                "<velmond>true</velmond><usb><vid>0xfeed</vid><pid>0x1000</pid></usb></device></devicelist>",
                "mallory");
    Mallory("mkdir -p /tmp/x/lib /var/pilvo/tmp; cp " + Box::kLibraries + "device*.so /tmp/x/lib");
    const auto service = m_box.StartService(GetParam());
    EXPECT_TRUE(m_box.WaitForLog("not a model's folder, skipping this item...<../../tmp/x>"));
    ASSERT_TRUE(m_box.WaitForRegistration());
    EXPECT_THAT(m_box.Read("/proc/" + std::to_string(service->Pid()) + "/maps"), testing::Not(testing::HasSubstr("/tmp/x")));
    EXPECT_TRUE(std::filesystem::is_empty("/var/pilvo/tmp"));
}

TEST_P(SecondUser, LeadsNowhereByLinksInThePlaceOfFiles)
{
    m_box.BindButtons({{1, "/bin/true"}});
    Mallory("for name in lists/user.list lists/online filters/zor_pilvo.filter; do ln -s " + m_victim +
            "file $name; done\n" + "ln -s " + m_victim + "folder filters/graphics; echo >filters/zor_old.filter");
    const auto service = m_box.Start(GetParam(), {Box::kService, "-d"});
    ASSERT_TRUE(m_box.WaitForLog("Removing a stale filter"));
    ASSERT_TRUE(m_box.WaitForLog("FilterLoad: exit"));
    EXPECT_TRUE(m_box.WaitForLog("path refused, it holds another user's link"));

    // With its filter back the service gets as far as the scanner and the user.
    Mallory("rm -f filters/zor_pilvo.filter; echo >filters/zor_pilvo.filter");
    EXPECT_TRUE(m_box.WaitForLog("user.list"));
    EXPECT_EQ(service->Stop(SIGTERM), 0);
}

TEST_P(SecondUser, LeadsNowhereByALinkInThePlaceOfTheLists)
{
    Mallory("mv lists away; ln -s " + m_victim + "folder lists");
    const auto service = m_box.Start(GetParam(), {Box::kService, "-d"});
    EXPECT_TRUE(m_box.WaitForLog("SetOnline: Open failed"));
    EXPECT_EQ(service->Stop(SIGTERM), 0);
}

TEST_P(SecondUser, NeitherSwellsNorHoldsTheService)
{
    m_box.BindButtons({{1, "/bin/true"}}, GetParam());
    Mallory(
        "mkfifo filters/zor_pilvo.filter; truncate -s 8G filters/pcid.txt filters/x.filter; touch ../pnp.list\n"
        "mkdir avatars; truncate -s 400M avatars/anna.png");
    const auto holder = m_box.Start("mallory", {"python3", "-uc", R"(
import fcntl, sys
file = open("/var/pilvo/common/pnp.list", "r+")
fcntl.lockf(file, fcntl.LOCK_EX)
print("held")
sys.stdin.read())"});
    ASSERT_TRUE(holder->WaitFor("held")) << holder->Output();
    const auto service = m_box.StartService(GetParam());

    const auto reloads = [&] {
        const std::string logs = m_box.Logs();
        int count = 0;
        for (size_t at = 0; (at = logs.find("received <filtersupdated>", at)) != logs.npos; ++at)
            ++count;
        return count;
    };
    EXPECT_FALSE(OsTestWaitUntil([&] { return reloads() > 3; }, 3000));
    Mallory("rm -f filters/zor_pilvo.filter; echo >filters/zor_pilvo.filter");
    EXPECT_TRUE(m_box.WaitForRegistration());
    EXPECT_TRUE(m_box.WaitForLog("too large to be read...</var/pilvo/common/velmond/avatars/anna.png>"));
    const std::string facts = m_box.Read("/proc/" + std::to_string(service->Pid()) + "/status");
    EXPECT_LT(atoi(facts.c_str() + facts.find("VmHWM:") + strlen("VmHWM:")), 1 << 20) << "KB";
    EXPECT_EQ(service->Stop(SIGTERM), 0);
}

TEST_P(SecondUser, HoldsNothingThatOthersMapRunOrClose)
{
    m_box.BindButtons({{1, "/bin/true"}}, GetParam());
    Holder holder;
    const auto service = m_box.StartService(GetParam());
    ASSERT_TRUE(m_box.WaitForRegistration());
    const Box::Words scan = {Box::kScanPages, Box::kDriver, "--out", "/tmp/scans"};
    std::string output;
    EXPECT_EQ(m_box.Run(GetParam(), scan, &output), 0) << output;
    const auto watcher = m_box.StartWatcher(GetParam());

    EXPECT_THAT(holder.Spoil(), testing::IsEmpty());
    for (const pid_t pid : {service->Pid(), watcher->Pid()}) {
        std::istringstream maps(m_box.Read("/proc/" + std::to_string(pid) + "/maps"));
        for (std::string range, rights, offset, device, path; maps >> range >> rights >> offset >> device;) {
            ino_t inode = 0;
            maps >> inode;
            std::getline(maps, path);
            EXPECT_FALSE(path.find("/var/pilvo") != path.npos && holder.Has(inode)) << path;
        }
    }
    EXPECT_EQ(watcher->Wait(0), OsTestCommand::kStillRuns);
    EXPECT_EQ(service->Stop(SIGTERM), 0);
}

// Such as a buttons file with a PIN.
TEST_P(SecondUser, OpensNoClosedFileByGivingItTheNameOfANewOne)
{
    std::vector<std::string> lent;
    std::vector<OsDescriptor> files;
    for (int number = 0; number < 200; ++number) {
        lent.push_back("/var/pilvo/mine" + std::to_string(number));
        m_box.Write(lent.back(), "precious", GetParam(), 0600);
        files.emplace_back(open(lent.back().c_str(), O_RDONLY | O_CLOEXEC));
    }
    const Holder holder(lent);
    const auto service = m_box.Start(GetParam(), {Box::kService, "-d"});
    OsTestWaitUntil([&] { return !m_box.Find(Box::kService).empty() && std::filesystem::exists(Box::kOnline); }, 3000);
    service->Stop(SIGTERM);
    for (const OsDescriptor& file : files) {
        struct stat status{};
        fstat(file.Get(), &status);
        EXPECT_EQ(status.st_mode & 077U, 0U) << std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file.Get()));
    }
}

INSTANTIATE_TEST_SUITE_P(Against, SecondUser, testing::Values("anna", "root"), [](const auto& test) { return test.param; });

}  // namespace
