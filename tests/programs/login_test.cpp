// Everybody who logs in has a scanner, whatever his account looks like.

#include <pwd.h>
#include <sys/socket.h>
#include <sys/un.h>

#include "os/core/os_guards.h"
#include "tests/programs/panel.h"

namespace {

// Runs the real service under several accounts and checks that a press at the panel starts the
// account's own program with the right user, home and desktop variables. Except in the test of the
// prompt, a bound script appends what it sees to kRan and the whole file is compared at the end,
// so the number and order of presses matter. The desktop tests put up display servers of their own
// and exchange them under a running service. A press counts only once the service has registered,
// so each exchange is waited for first.
struct Account {
    std::string name;
    std::string home;
};

using Accounts = Panel;

TEST_F(Accounts, EachHasAServiceScansAndButtons)
{
    const Account accounts[] = {
        {"bert", "/home/bert"},
        {"COMPANY\\carla", "/home/COMPANY/carla"},  // of a directory service
        {"dora", "/var/people/d"},
        {"emil", "/home/emily"},  // renamed, while the home kept its name
    };
    ASSERT_EQ(Run(kRoot, {kService, "-oi"}), 0);
    for (const auto& [name, home] : accounts) {
        SCOPED_TRACE(name);
        LogoutAll();
        AddUser(name, home);
        Login(name);
        // Emptied for each account, as the comparison below is with the whole file, and writable
        // for all, as the script runs as that account.
        Write(kRan, "", kRoot, 0666);
        BindButtons({{1, Script("note", "printf '%s\\n' \"$(id -un) $(id -Gn) $HOME\" >>" + kRan)}}, name);
        StartScanner({"--usb", "--net", kAddress}, name);

        std::string output;
        // A login shell that does nothing but read its profile. The test starts no service itself
        // and just waits for kOnline afterwards.
        ASSERT_EQ(Run(name, {"sh", "-lc", "true"}), 0);
        ASSERT_TRUE(OsTestWaitUntil([] { return std::filesystem::exists(kOnline); }));
        ASSERT_EQ(Run(name, {kConnect, "-n", kAddress}, &output), 0) << output;
        // Scans into a directory named after the wire, then presses. Both are EXPECTs, so a failed
        // scan doesn't hide what the button does.
        const auto works = [&](const std::string& wire) {
            EXPECT_EQ(Run(name, {kScanPages, kDriver, "--out", home + "/" + wire}, &output), 0) << wire << output;
            EXPECT_TRUE(PressStartsOnce()) << wire;
        };
        ASSERT_TRUE(WaitForRegistration());
        works("usb");
        ASSERT_TRUE(PollsAfter([&] { Tell("unplug usb"); }, "http://" + kAddress));
        works("network");
        EXPECT_EQ(Read(kRan), name + " " + name + " " + home + "\n" + name + " " + name + " " + home + "\n");
        EXPECT_EQ(Run(kRoot, {kService, "-ox"}), 0);
    }
}

// Where a desktop's programs open their windows.
OsDescriptor Display(int number)
{
    // The zeros matter: copy() below adds no terminating null, so the path ends only because the
    // rest of sun_path is empty.
    sockaddr_un address = {AF_UNIX, {}};
    const std::string path = "/tmp/.X11-unix/X" + std::to_string(number);
    std::filesystem::create_directories("/tmp/.X11-unix");
    path.copy(address.sun_path, sizeof address.sun_path);
    OsDescriptor display(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    EXPECT_EQ(bind(display.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) | listen(display.Get(), 5),
              0);
    // On Linux, connecting to a socket takes write permission on its file, which the umask would
    // normally keep from other users.
    std::filesystem::permissions(path, std::filesystem::perms::all);
    return display;
}

TEST_F(Accounts, GiveWayToTheInstanceWhoseProgramsCanOpenAWindow)
{
    BindButtons({{1, Script("window", "echo \"$DISPLAY\" >>" + kRan)}});
    StartScanner({"--usb"});
    Running early = StartService();
    ASSERT_TRUE(WaitForRegistration());
    // Starts a second instance and expects the first to end by itself with 0, for nobody signals
    // it. The late one then takes the place of early, so that calls can be chained.
    const auto replace = [&](const Words& variables) {
        Words words = variables;
        words.insert(words.end(), {kService, "-d"});
        Running late;
        ASSERT_TRUE(PollsAfter([&] { late = Start(kUser, words); }));
        EXPECT_EQ(early->Wait(), 0);
        early = std::move(late);
    };
    Write("/tmp/authority", "");
    OsDescriptor desktop = Display(5);
    replace({"DISPLAY=:5", "XAUTHORITY=/tmp/authority"});
    // Nobody listens at :6, and the other has no DISPLAY at all. Run returns only when they have
    // ended, so both have given way to the instance at :5.
    for (const std::string display : {"DISPLAY=:6", "TERM=xterm"})
        EXPECT_EQ(Run(kUser, {display, kService, "-d"}), 0);
    EXPECT_TRUE(PressStartsOnce());

    // The next desktops, while a login over ssh has kept the service.
    std::filesystem::remove("/tmp/authority");
    // The same display as :5, here with its screen number. It is still open, but the authority
    // file that the running instance was given is gone, so the newcomer has to win.
    replace({"DISPLAY=:5.0"});
    desktop = Display(7);
    replace({"DISPLAY=:7"});
    EXPECT_TRUE(PressStartsOnce());
    // Two presses, two lines: the first after the vain attempts with :6 and without a display, the
    // second at :7. Nobody pressed while :5.0 was in force.
    EXPECT_EQ(Read(kRan), ":5\n:7\n");
}

// Also when a login over ssh has kept their service.
TEST_F(Accounts, OpenNoWindowOnAStrangersDesktop)
{
    std::filesystem::create_directories("/run/systemd/sessions");
    AddUser("bert");
    // Answers "1" to list-sessions and otherwise describes an active session of anna, the test's
    // user. So the session speaks for her in each case, and only the owner of the display server
    // differs.
    Script("loginctl", R"([ $1 = list-sessions ] && echo 1 || printf 'Name=anna\nState=active\n')");
    setenv("PATH", "/run/bin:/usr/bin:/bin", 1);
    BindButtons({{1, Script("window", "echo \"<$DISPLAY>\" >>" + kRan)}});
    StartScanner({"--usb"});
    // A display server, once it gets a line: at a socket's path or, through ssh, at a port.
    const auto prepare = [](const std::string& user, const std::string& place) {
        // Starting and listening are separate steps, so that a process can be older than the
        // service and yet take over the display after it. Python's -u is needed for its lines to
        // be seen at once.
        Running server = Start(user, {"python3", "-uc", R"(
import os, socket, sys
place = sys.argv[1]
print("ready")
input()
if place.isdigit(): server = socket.create_server(("127.0.0.1", int(place)))
else:
    if os.path.exists(place): os.unlink(place)
    server = socket.socket(socket.AF_UNIX)
    server.bind(place)
    os.chmod(place, 0o777)
    server.listen(5)
print("listens")
while True:
    server.accept()
    print("asked"))",
                                      place});
        EXPECT_TRUE(server->WaitFor("ready")) << server->Output();
        return server;
    };
    const auto serve = [](Running server) {
        server->Say("");
        EXPECT_TRUE(server->WaitFor("listens")) << server->Output();
        return server;
    };
    const Running own = serve(prepare(kUser, "/tmp/own"));
    Running service = StartService();
    ASSERT_TRUE(WaitForRegistration());
    // The old service has ended before PollsAfter empties the logs, so the poll that is found can
    // only be the new one's.
    const auto restart = [&](const Words& words) {
        EXPECT_EQ(service->Stop(SIGTERM), 0);
        return PollsAfter([&] { service = Start(kUser, words); });
    };
    // An X display with a host name is reached by TCP at port 6000 plus its number, hence
    // localhost:5 and 6005.
    const struct {
        std::string display, place;
        std::string wayland;  // an earlier desktop of his has left a name behind, or he has another one
        std::string next;     // whose desktop comes then
    } cases[] = {{":5", "/tmp/.X11-unix/X5", "/tmp/gone", kRoot},
                 {":5", "/tmp/.X11-unix/X5", "/tmp/own", "bert"},
                 {"localhost:5", "6005", "/tmp/gone", "bert"}};
    std::filesystem::create_directories("/tmp/.X11-unix");
    std::filesystem::permissions("/tmp/.X11-unix", std::filesystem::perms::all);
    for (const auto& [display, place, wayland, next] : cases) {
        SCOPED_TRACE(display + " " + next);
        Write(kRan, "", kRoot, 0666);
        Running server = serve(prepare(kRoot, place));
        // Started before the service but silent until the replacement below, so its age alone
        // gives no hint that it came to the display later.
        Running early = prepare(next, place);  // a person may have been there for long
        ASSERT_TRUE(restart({"DISPLAY=" + display, "WAYLAND_DISPLAY=" + wayland, kService, "-d"}));
        EXPECT_TRUE(PressStartsOnce()) << "the display server is root's, and older";
        EXPECT_TRUE(display == ":5" || server->Output().find("asked") == std::string::npos)
            << "ssh would start a server at its other end";

        // The old server must die first, or its port would still be taken. The session file is
        // written only when the new one listens, so whoever wakes up by that change already meets
        // the new server.
        const auto replace = [&](Running other) {
            server->Stop(SIGKILL);
            server = serve(std::move(other));
            Write("/run/systemd/sessions/.1", "");  // "w" would read one without a dot
        };
        replace(prepare(kUser, place));
        EXPECT_EQ(Run(kUser, {"DISPLAY=" + display, kService, "-d"}), 0) << "which finds one that has a display";
        EXPECT_TRUE(PressStartsOnce());

        // For root a process is started only now, so it is younger than the service. For bert it
        // is the one that has waited since before the service started.
        replace(next == kRoot ? prepare(next, place) : std::move(early));
        // Pressing before this line is logged could still start the program with the old display.
        ASSERT_TRUE(WaitForLog("opens no window there...DISPLAY"));
        EXPECT_TRUE(PressStartsOnce());

        // A terminal that outlives its desktop, as tmux does, hands the name on.
        ASSERT_TRUE(restart({"DISPLAY=" + display, kService, "-d"}));
        EXPECT_TRUE(PressStartsOnce());
        const std::string window = "<" + display + ">\n";
        // One line for each press: with root's server, with the user's own, after the stranger's
        // or too recent one, and after the restart. By then root's server is older than the
        // service and gets its window again, while bert's stays refused.
        EXPECT_EQ(Read(kRan), window + window + "<>\n" + (next == kRoot ? window : "<>\n"));
    }
}

TEST_F(Accounts, KeepTheirServiceWhateverIsTypedAtThePrompt)
{
    ASSERT_EQ(Run(kRoot, {kService, "-oi"}), 0);
    // A session of its own with this terminal as the controlling one, as only then do the keys
    // below become signals.
    const Running shell = Start(kUser, {"setsid", "--ctty", "bash", "-li"}, /*terminal=*/true);
    ASSERT_TRUE(OsTestWaitUntil([] { return std::filesystem::exists(kOnline); })) << shell->Output();
    // Ctrl-C and Ctrl-Z, which by default interrupt and stop the terminal's foreground processes.
    for (const char* const key : {"\x03", "\x1a"})
        shell->Say(key);
    // The terminal echoes the typed line with the sum unsolved, so "typed 42" proves that the
    // shell has run it.
    shell->Say("echo typed $((40 + 2))");
    EXPECT_TRUE(shell->WaitFor("typed 42"));
    const std::vector<pid_t> services = Find(kService);
    ASSERT_EQ(services.size(), 1u);
    // S is sleeping; a service that was stopped by Ctrl-Z would show T.
    EXPECT_THAT(Read("/proc/" + std::to_string(services.front()) + "/status"), testing::HasSubstr("State:\tS"));
    shell->Say("exit");
    shell->Wait();
    // The same process id as before, so the service has neither ended with the shell nor been
    // replaced.
    EXPECT_EQ(Find(kService), services);
    EXPECT_EQ(Run(kRoot, {kService, "-ox"}), 0);
}

TEST_F(Accounts, ReachTheirDesktopAlsoThroughAServiceOfRoot)
{
    const std::string runtime = "/run/user/" + std::to_string(getpwnam(kUser.c_str())->pw_uid);
    // An empty plain file, not a socket: the variables are derived from the path, and nothing has
    // to answer there. For user id 1000 it would be /run/user/1000/bus.
    Write(runtime + "/bus", "");
    BindButtons({{1, Script("desktop", "echo \"$XDG_RUNTIME_DIR $DBUS_SESSION_BUS_ADDRESS\" >>" + kRan)}});
    StartScanner({"--usb"});
    const Running service = StartService(kRoot);
    ASSERT_TRUE(WaitForRegistration());
    EXPECT_TRUE(PressStartsOnce());
    EXPECT_EQ(Read(kRan), runtime + " unix:path=" + runtime + "/bus\n");
}

}  // namespace
