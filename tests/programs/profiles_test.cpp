// Profiles of several accounts of one computer.

#include "tests/programs/programs.h"

namespace {

using Profiles = Programs;

// Sends each command to an entry point of the driver, as an application or a tool does, and prints the replies.
constexpr char kProfilesTool[] = R"(
import ctypes, sys
entry = getattr(ctypes.CDLL(sys.argv[1]), sys.argv[2])
entry.restype, entry.argtypes = ctypes.c_char_p, [ctypes.c_char_p]
for command in sys.argv[3:]:
    print(entry(f"<task id='00000000000000000007' reply='0'>{command}</task>".encode()).decode())
)";

// Anna's profile travels to bert in a package: she creates it, root exports it, the folder is
// deleted, and root imports it for him. Both ways of keeping folders, shared and per user, have to
// manage this.
TEST_F(Profiles, GoFromOneAccountToAnother)
{
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "python can't load a library that needs the sanitizer";
#endif
    const std::string package = "<id>profilelist</id><filename>/tmp/package</filename>";
    // Each call is a process of its own, so the interface is opened and closed around the
    // commands. What has to outlast a call must be on disk.
    const auto call = [](const std::string& user, const std::string& entry, const Words& commands) {
        Words words = {"/usr/bin/python3", "/tmp/tool", kDriver, entry, "<interfaceopen></interfaceopen>"};
        words.insert(words.end(), commands.begin(), commands.end());
        words.push_back("<interfaceclose></interfaceclose>");
        std::string output;
        EXPECT_EQ(Run(user, words, &output), 0) << output;
        return output;
    };
    // The service admits only who is logged in, so the others are logged out first. The named
    // variable keeps the service there until the replies have come.
    const auto session = [&](const std::string& user, const std::string& command) {
        LogoutAll();
        Login(user);
        StartScanner({"--usb"}, user);
        const auto service = StartService(user);
        return call(
            user, "DriverEntry",
            {"<sessionbegin></sessionbegin>", command, "<get><id>profilelist</id></get>", "<sessionend></sessionend>"});
    };
    // Root acts for the named account here, through another entry point than the sessions use.
    // Whatever doesn't report a failure counts as success.
    const auto transfer = [&](const std::string& command, const std::string& user) {
        const std::string replies = call(
            kRoot, "DataEntry", {"<" + command + ">" + package + "<username>" + user + "</username></" + command + ">"});
        return replies.find("<status>fail</status>") == replies.npos;
    };
    Write("/tmp/tool", kProfilesTool, kRoot);
    AddUser("bert");
    const std::string folder = "/var/pilvo/zor_pilvo/profiles";
    for (const std::string perhome : {"no", "yes"}) {
        SCOPED_TRACE(perhome);
        Write("/opt/pilvo/common/const.ini", "UseUsersFolder=" + perhome + "\n", kRoot);
        // Nothing of the round before may be left, or the import could seem to work without its
        // package.
        fs::remove_all(folder);
        EXPECT_THAT(session(kUser, "<create><id>profile</id><text>Letters</text></create>"), HasSubstr("[Letters]"));
        EXPECT_TRUE(transfer("export", kUser));
        fs::remove_all(folder);
        EXPECT_TRUE(transfer("import", "bert"));
        // Root writes the files, but they have to belong to bert, who works with them afterwards.
        EXPECT_EQ(OwnerOf(folder), OwnerOf("/home/bert"));
        EXPECT_THAT(session("bert", "<set><id>profile</id><value>Letters</value></set>"), HasSubstr("[Letters]"));
        EXPECT_FALSE(transfer("export", "nobodyatall"));
        EXPECT_FALSE(transfer("import", "nobodyatall"));
    }
}

// Where each user has folders of his own, who has no home shares those of the computer. "/" is nobody's home.
TEST_F(Profiles, LoseNoStampsToAUserWithoutAHome)
{
    // The stamp lies in a folder within the folder, and with a blank in its name, so whatever
    // handles the stamps has to cope with both.
    const std::string stamp = "/var/pilvo/zor_pilvo/profiles/stamps/more stamps/seal.bmp";
    Write("/opt/pilvo/common/const.ini", "UseUsersFolder=yes\n", kRoot);
    Write(stamp, "seal");
    AddUser("bert");
    // The first home doesn't exist, while the second does but is no user's own. The stamp has to
    // outlast a scan with either.
    for (const std::string home : {"HOME=/nonexistent", "HOME=/"}) {
        std::string output;
        EXPECT_EQ(Run("bert", {home, "ZOR_SIMWIRE=", kScanPages, kDriver, "--out", "/tmp/scans"}, &output), 0) << output;
        EXPECT_TRUE(fs::exists(stamp)) << home;
    }
}

}  // namespace
