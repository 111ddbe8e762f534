/*
 * Writes configurations to a temporary folder, sets up virtual roots from them for a real Unix
 * account, and compares the resulting roots, default directory, log and status identifiers. A test
 * first prepares folders and modes, then calls SetUpRoots, which loads the text, creates the user
 * and runs the setup as that user. The queries that follow read the file system left by the latest
 * call, so a test may set up several configurations in turn. Answers are shortened back to ME and
 * DIR, so expected strings don't depend on the account or folder at hand. The configuration, the
 * process loop and the report router are shared by the process, so the fixture attaches itself to
 * them and detaches again.
 */
#include <sys/stat.h>

#include <regex>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "server/actions/ActionMessages.h"
#include "server/actions/TriggerQueue.h"
#include "server/users/UserMessages.h"
#include "server/users/VUserUnix.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "tests/config/profile/ConfigFixture.h"
#include "tests/support/FakeServer.h"
#include "tests/support/FakeSession.h"
#include "tests/support/TestAccount.h"

namespace {

// Sets up the roots that a configuration file grants to a Unix account. In the file, ME stands for
// the account, and DIR for a folder that holds its home and some others.
class RootSetupTest : public testing::Test {
 protected:
  // The account must be able to pass through the temporary folder, whatever mode it was created
  // with, hence the 0755. The folder "locked" gets 0700, which shuts out everyone but its owner,
  // the test process.
  RootSetupTest() {
    CarryMessages({kVfsMessages, kUserMessages, kActionMessages});
    GetReportRouter().AddDestination(log_.Get());
    SetProcessLoop(loop_.Get(), nullptr);
    session_->triggerQueue = MakeObject<TriggerQueue>();
    chmod(folder_.GetPath().c_str(), 0755);
    for (const char* name : {"home", "docs", "other", "locked"}) {
      mkdir((folder_ / name).c_str(), 0755);
    }
    chmod((folder_ / "locked").c_str(), 0700);
  }
  // The shared pointers are cleared in the body because the members they refer to, such as loop_
  // and log_, are destroyed only after it. Children started by triggers are reaped first, until
  // none is left.
  ~RootSetupTest() override {
    while (server_.ReapChild()) continue;
    SetServerConfig(nullptr);
    SetProcessLoop(nullptr, nullptr);
    GetReportRouter().RemoveDestination(log_.Get());
    umask(umask_);
  }

  // Returns the identifiers of what the log and the client are told.
  std::pair<uint32_t, uint32_t> SetUpRoots(std::string text) {
    // Every "ME" and "DIR" in the text is replaced, even inside a longer word, so a configuration
    // must not hold these capitals for anything else. "$home" and "$USER" are unaffected.
    text = std::regex_replace(text, std::regex("ME"), account_.GetName());
    text =
        std::regex_replace(text, std::regex("DIR"), folder_.GetPath());  // its name may hold «ME»
    WriteTestFile(folder_ / "config", "LogTopicDebugLevel 0\n" + text);
    session_->config = std::make_shared<KovelConfig>();
    VReportMessageParams error;
    const VUnicodeString path((folder_ / "config").c_str());
    EXPECT_TRUE(session_->config->Load(path.c_str(), error)) << error.GetText();
    // Clearing here also drops what earlier calls in the same test logged, so GetLog covers only
    // the latest setup.
    log_->texts.clear();  // the configuration's own warnings
    SetServerConfig(session_->config);
    session_->user = CreateUser(7);
    session_->user->SetUserName(VUnicodeString(account_.GetName().c_str()),
                                /*checkDeniedUsers=*/false);

    files_ = MakeObject<VirtualFileSystem>(*session_, VirtualFileSystem::Protocol::Sftp);
    // UINT32_MAX in both places shows that the callback never ran; it can't be mistaken for the 0
    // of a success. The pair is returned right after RunAsUser, so the setup has to report before
    // that call ends.
    std::pair<uint32_t, uint32_t> answer = {UINT32_MAX, UINT32_MAX};
    RunAsUser(*session_->user, [&] {
      files_->SetupConfiguredRoots([&](const Status& forLog, const Status& forClient) {
        // The setup starts under the user's identity but has to report after giving it up.
        EXPECT_EQ(GetImpersonatedUser(), nullptr);
        answer = {forLog.GetId(), forClient.GetId()};
      });
    });
    return answer;
  }

  // «/docs=DIR/docs», one after the other.
  std::string GetRoots() const {
    std::string roots;
    for (const VirtualDirectory& root : files_->GetRoots()) {
      // Each entry ends with a space, the last one included, so expected strings need it too. No
      // roots give an empty string.
      roots += (root.virtualPath + "=" + root.directory + " ").c_str();
    }
    return Shorten(roots);
  }
  std::string GetDefaultDirectory() const {
    // A test that expects "none" checks that a failed call leaves the path untouched. The call
    // must succeed exactly when the file system is ready.
    VString path = "none";
    EXPECT_EQ(files_->GetDefaultDirectory(path).Succeeded(), files_->IsReady());
    return Shorten(path.c_str());
  }
  std::string Shorten(const std::string& text) const {
    // The folder is replaced before the account name, the reverse of SetUpRoots: if the path held
    // the name, replacing the name first would keep the path from being found.
    return std::regex_replace(std::regex_replace(text, std::regex(folder_.GetPath()), "DIR"),
                              std::regex(account_.GetName()), "ME");
  }
  std::string GetLog() const {
    std::string log;
    for (const std::string& text : log_->texts) log += text;
    // Durations differ from run to run, so "(0.012s)" becomes "(TIME)". Only times below one
    // second match.
    return std::regex_replace(Shorten(log), std::regex("\\(0\\.\\d+s\\)"), "(TIME)");
  }

  // Comes first so that the mask is 0 before the constructor body makes folders: the modes passed
  // to mkdir then apply unchanged. The old mask is restored at the end. folder_ has to precede
  // account_, whose arguments contain its path.
  const mode_t umask_ = umask(0);
  const TemporaryFolder folder_;
  const TestAccount account_{"", "-d " + folder_ / "home"};
  const VUnknownPointer<RecordingDestination> log_ = MakeObject<RecordingDestination>();
  const VUnknownPointer<VSelector> loop_ = MakeObject<VSelector>();
  FakeServer server_;
  const VUnknownPointer<FakeSession> session_ = MakeObject<FakeSession>();
  VUnknownPointer<VirtualFileSystem> files_;
};

// Seven aliases leave four roots, yet the setup succeeds. "hidden" is dropped without a log line
// because the user is denied a right there; "relative" fails because "docs" isn't a full path. "of
// $user" expands to "of ME" and takes that name, so the later alias "of ME" is refused and
// DIR/other isn't mapped.
TEST_F(RootSetupTest, EveryRootStandsOrFallsByItself) {
  ASSERT_EQ(symlink((folder_ / "docs").c_str(), (folder_ / "link").c_str()), 0);
  chmod(folder_.GetPath().c_str(), 0777);  // the administrator's link is followed all the same
  // Open to everyone, so that the account can create the two missing levels "ME/new" below it.
  mkdir((folder_ / "users").c_str(), 0777);
  EXPECT_EQ(SetUpRoots(R"(
AutoCreateUserVirtualRootPath yes
SFTPVirtualDirectories {
  Alias "locked" { Directory "DIR/locked" AllowUsers{*} }
  Alias "docs" { Directory "DIR/link" AllowUsers{*} }
  Alias "hidden" { Directory "DIR/other" AllowUsers{*} DenyUsers{ME:perm={write}} }
  Alias "relative" { Directory "docs" AllowUsers{*} }
  Alias "of $user" { Directory "DIR/users/$User/new" AllowUsers{ME} }
  Alias "of ME" { Directory "DIR/other" AllowUsers{*} }
  Alias "home" { Directory "$home" AllowUsers{ME} }
})"),
            std::pair(0u, 0u));
  // If the locked root weren't listed, a program that mirrors all roots would delete its copy.
  EXPECT_EQ(GetRoots(),
            "/locked=DIR/locked /docs=DIR/docs /of ME=DIR/users/ME/new /home=DIR/home ");
  struct stat made;
  EXPECT_EQ(stat((folder_ / "users/" + account_.GetName() + "/new").c_str(), &made), 0);
  // The new folder must belong to the account, not to the test process.
  EXPECT_EQ(made.st_uid, session_->user->GetUid());
  EXPECT_EQ(
      GetLog(),
      "102 00007: Virtual root 'locked' resolved to 'locked', which maps to 'DIR/locked' cannot be "
      "accessed by user 'ME': Permission denied (TIME)\n"
      "102 00007: Virtual root 'relative' resolves to 'relative', which maps to 'docs': not a "
      "fully qualified path or invalid path syntax (TIME)\n"
      "3 00007: Using umask 077 for user ME\n"
      "102 00007: The directory 'DIR/users/ME/new' for the virtual root alias 'of $user' mapped to "
      "'of ME' has been created for user 'ME'\n"
      "102 00007: Virtual root 'of ME' resolves to 'of ME', already in use for user 'ME' (TIME)\n"
      "101 00007: Using home directory 'DIR/home' (Alias: home) for user ME\n");
}

// If relative paths began in another root, uploads to the home would replace files there.
TEST_F(RootSetupTest, RelativePathsBeginAtTheTopWhileTheHomeIsAway) {
  // Runs once without and once with the home mark. With the mark both roots carry it, and "/mine"
  // wins while its folder exists.
  for (const std::string suffix : {"", ":home"}) {
    const std::string config =
        "SFTPVirtualDirectories {"
        "Alias \"mine\" { Directory \"$home\" AllowUsers{ME" +
        suffix +
        "} }"
        "Alias \"docs\" { Directory \"DIR/docs\" AllowUsers{*" +
        suffix + "} } }";
    // Restores the folder that the previous round removed. In the first round it already exists
    // and the call changes nothing.
    mkdir((folder_ / "home").c_str(), 0777);
    SetUpRoots(config);
    EXPECT_EQ(GetDefaultDirectory(), "/mine");
    rmdir((folder_ / "home").c_str());
    EXPECT_EQ(SetUpRoots(config), std::pair(0u, 0u));
    EXPECT_EQ(GetDefaultDirectory(), "/");
    VirtualFileSystem::RealPath at;
    // The root stays listed without its folder, so the client is refused access instead of being
    // told that the path doesn't exist.
    EXPECT_EQ(files_->VirtualToRealPath("/mine", at).GetId(), static_cast<uint32_t>(EACCES));
    VString above = "/mine/..";
    EXPECT_TRUE(files_->MakeAbsoluteClientPath(above));
    EXPECT_EQ(above, "/");
  }
}

// ENOENT is kept for paths missing inside a root that is there. Once the root's own folder is
// gone, paths at any depth give EACCES. The folder is removed after the setup, so this has to be
// noticed when a path is resolved.
TEST_F(RootSetupTest, ARootThatVanishesLooksClosedAndNotEmpty) {
  SetUpRoots("SFTPVirtualDirectories { Alias \"docs\" { Directory \"DIR/docs\" AllowUsers{*} } }");
  VirtualFileSystem::RealPath at;
  const auto find = [&](const char* path) { return files_->VirtualToRealPath(path, at).GetId(); };
  EXPECT_EQ(find("/docs/a/b"), static_cast<uint32_t>(ENOENT));
  rmdir((folder_ / "docs").c_str());
  for (const char* path : {"/docs", "/docs/a", "/docs/a/b"}) {
    EXPECT_EQ(find(path), static_cast<uint32_t>(EACCES)) << path;
  }
}

TEST_F(RootSetupTest, AUserWithoutRootsIsToldWhyAndTriggersRun) {
  const struct {
    const char* config;
    uint32_t forLog, forClient;
  } cases[] = {
      {"SFTPVirtualDirectories { Alias \"a\" { Directory \"DIR/docs\" AllowUsers{root} } }",
       msg::NoRootsGranted, msg::NoRootsGrantedForClient},
      {"SFTPVirtualDirectories { Alias \"a\" { Directory \"DIR/none\" AllowUsers{*} } }",
       msg::NoRootsAvailable, msg::NoRootsAvailableForClient},
      {"RestrictSFTPToHome yes", msg::NoRootsGranted, msg::NoRootsGrantedForClient},
  };
  // Without a home, RestrictSFTPToHome has nothing to offer and the third case ends without roots.
  rmdir((folder_ / "home").c_str());
  for (const auto& c : cases) {
    const auto answer =
        SetUpRoots("NoVirtualDirectoriesCommand /bin/true\n" + std::string(c.config));
    EXPECT_EQ(answer, std::pair(c.forLog, c.forClient)) << c.config;
    EXPECT_EQ(GetDefaultDirectory(), "none");
    // Collects the child that ran /bin/true for this case. Left over, it could stand in for a
    // trigger that fails to start in the next case.
    EXPECT_TRUE(server_.ReapChild()) << c.config;
  }
}

// Unrestricted access wins over a root marked as home: no roots are listed and the default is the
// real path DIR/home. ChrootUsers in turn wins over Unrestricted, so the home becomes "/".
TEST_F(RootSetupTest, UsersSeeTheWholeFileSystemOrOnlyTheirHome) {
  const struct {
    const char* config;
    const char* roots;
    const char* defaultDirectory;
  } cases[] = {
      {"", "", "DIR/home"},
      {"SFTPVirtualDirectories { Alias \"docs\" { Directory \"DIR/docs\" AllowUsers{*:home} }"
       " Unrestricted { AllowUsers{ME} } }",
       "", "DIR/home"},
      {"RestrictSFTPToHome yes", "/=DIR/home ", "/"},
      {"ChrootUsers {ME}", "/=DIR/home ", "/"},
      {"ChrootUsers {ME}\nSFTPVirtualDirectories { Unrestricted { AllowUsers{*} } }", "/=DIR/home ",
       "/"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(SetUpRoots(c.config), std::pair(0u, 0u)) << c.config;
    EXPECT_EQ(GetRoots(), c.roots) << c.config;
    EXPECT_EQ(GetDefaultDirectory(), c.defaultDirectory) << c.config;
    EXPECT_EQ(files_->IsUnrestricted(), *c.roots == '\0') << c.config;
  }

  // If the home is "/", there is no place for another root.
  VirtualRoot other;
  // files_ still comes from the last case above, whose only root is "/", so a case added at the
  // end must keep that.
  other.alias = L"other";
  other.directory = VUnicodeString((folder_ / "other").c_str());
  EXPECT_FALSE(files_->AddVirtualDirectory(other));
}

// Among marks in AllowUsers the first root wins, even if its entry is "*" and a later one names
// the user. A mark in AllowUsers beats an earlier one in AllowGroups, which still counts when it
// is the only one. In the unmarked case, "all" maps DIR, so DIR/home becomes "/all/home".
TEST_F(RootSetupTest, RelativePathsBeginInTheHomeThatTheConfigurationNames) {
  const std::string docs = " Alias \"docs\" { Directory \"DIR/docs\" ";
  const std::string other = " Alias \"other\" { Directory \"DIR/other\" ";
  const struct {
    std::string roots;
    const char* expected;
  } cases[] = {
      {docs + "AllowUsers{*:home} }" + other + "AllowUsers{ME:home} }", "/docs"},
      {docs + "AllowGroups{ME:home} }" + other + "AllowUsers{ME:home} }", "/other"},
      {docs + "AllowUsers{ME} }" + other + "AllowGroups{ME:home} }", "/other"},
      // The session begins there even if the user may only upload files.
      {docs + "AllowUsers{ME:perm={write}:home} }", "/docs"},
      // No root is marked as home: the session begins in the account's own, if a root holds it.
      {docs + "AllowUsers{*} } Alias \"all\" { Directory \"DIR\" AllowUsers{*} }", "/all/home"},
      {docs + "AllowUsers{*} }", "/"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(SetUpRoots("SFTPVirtualDirectories {" + c.roots + "}"), std::pair(0u, 0u)) << c.roots;
    EXPECT_EQ(GetDefaultDirectory(), c.expected) << c.roots;
  }
  // A folder that can't be listed may be a root.
  chmod(folder_.GetPath().c_str(), 0711);
  SetUpRoots("SFTPVirtualDirectories { Alias \"all\" { Directory \"DIR\" AllowUsers{*} } }");
  EXPECT_EQ(GetDefaultDirectory(), "/all/home");
}

// The cases build on each other: a refused directory leaves the previous default in place, so
// "/docs" stays until "/docs/box" is accepted. Mode 0711 suffices for that, since the folder can
// be entered though not listed. The calls are made outside RunAsUser, so EACCES for "locked" shows
// that the user's rights are tested, not those of the process.
TEST_F(RootSetupTest, ADefaultDirectoryCanBeEntered) {
  mkdir((folder_ / "docs/locked").c_str(), 0700);
  mkdir((folder_ / "docs/box").c_str(), 0711);
  WriteTestFile(folder_ / "docs/file", "");
  SetUpRoots(
      "SFTPVirtualDirectories { Alias \"docs\" { Directory \"DIR/docs\" AllowUsers{*:home} } }");
  const struct {
    std::string path;
    bool isVirtual;
    uint32_t failure;
    const char* expected;
  } cases[] = {
      {"/docs/locked", true, EACCES, "/docs"},
      {"/docs/file", true, ENOTDIR, "/docs"},
      {"/docs/none", true, ENOENT, "/docs"},
      {"docs", true, msg::PathSyntaxIncorrect, "/docs"},
      {folder_ / "other", false, ENOENT, "/docs"},
      {"/docs/box", true, 0, "/docs/box"},
      {"//", true, 0, "/"},
      {folder_ / "other/../docs", false, 0, "/docs"},
  };
  // With isVirtual false the path is a real one and is mapped back to a root. DIR/other lies in
  // none and gives ENOENT, while "other/../docs" is reduced to DIR/docs first and becomes "/docs".
  for (const auto& c : cases) {
    EXPECT_EQ(files_->SetDefaultDirectory(c.path.c_str(), c.isVirtual).GetId(), c.failure)
        << c.path;
    EXPECT_EQ(GetDefaultDirectory(), c.expected) << c.path;
  }
}

}  // namespace

// The alias never shows up among the roots of an unrestricted user, but its folder is created all
// the same. DIR/other is opened to everyone beforehand so that the account can create its folder
// there.
TEST_F(RootSetupTest, AnUnrestrictedUserGetsAPersonalDirectoryToo) {
  chmod((folder_ / "other").c_str(), 0777);
  SetUpRoots(R"(
AutoCreateUserVirtualRootPath yes
SFTPVirtualDirectories {
  Unrestricted { AllowUsers{*} }
  Alias "own" { Directory "DIR/other/$USER" AllowUsers{*} }
})");
  EXPECT_TRUE(files_->IsUnrestricted());
  EXPECT_EQ(GetRoots(), "");
  EXPECT_EQ(access((folder_ / "other/" + account_.GetName()).c_str(), F_OK), 0);
}
