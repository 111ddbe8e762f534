#include <filesystem>

#include "server/users/UmaskProbe.h"
#include "tests/server/users/UserFixture.h"

namespace {

struct TervoxRcFile : UserTest {
  TervoxRcFile() {
    chmod(folder.GetPath().c_str(), 0755);
    session->config = config;
  }

  const std::string shell = WriteSharedFile("shell", "#!/bin/sh\n");
  const TestAccount account{"", "-d " + folder.GetPath() + " -s " + shell};

  mode_t SettleUmask(std::optional<mode_t> known = {}) {
    const UserPointer user = LogInAs(account.GetName());
    user->SettleUmask(*session, known);
    return *user->GetUmask();
  }

  // Makes the script the account's login shell.
  void SetShell(const std::string& script) {
    WriteSharedFile("shell", "#!/bin/sh\n" + script + "\n");
  }
};

TEST_F(TervoxRcFile, GivesMaskAndLocale) {
  const UserPointer user = LogInAs(account.GetName());
  struct Case {
    const char* text;
    std::optional<mode_t> mask;
    const wchar_t* lang;
  };
  const Case cases[] = {
      {"umask 022\nlang fr_CA.UTF-8\n", 022, L"fr_CA.UTF-8"},
      {"# mine\nUMASK 0002 # shared\nwhatever 1\nlang de_DE\n", 002, L""},
      {"lang C\numask 0999\n", {}, L"C"},
      {"umask 0o22\n", {}, L""},
      {"umask 22x\n", {}, L""},
      {"umask 1000\n", {}, L""},
      {"umask -1\n", {}, L""},
      {"umask\n", {}, L""},
      {"umask 0\n", 0, L""},
      {"lang ../../home/x/locale\n", {}, L""},
      {"lang /tmp/locale\n", {}, L""},
  };
  for (const Case& c : cases) {
    WriteSharedFile(".tervoxrc", c.text);
    TervoxRc rc;
    rc.Load(*user);
    EXPECT_EQ(rc.GetUmask(), c.mask) << c.text;
    EXPECT_EQ(rc.GetLang(), c.lang) << c.text;
  }
}

TEST_F(TervoxRcFile, CannotHoldUpOrAbuseTheSession) {
  const UserPointer user = LogInAs(account.GetName());
  WriteTestFile(folder / "roots", "umask 0\n");
  chmod((folder / "roots").c_str(), 0600);
  const std::string path = folder / ".tervoxrc";
  const std::function<void()> makers[] = {
      [&] { mkfifo(path.c_str(), 0666); },
      [&] { std::filesystem::create_symlink("/dev/zero", path); },
      [&] { std::filesystem::create_symlink("/dev/tty", path); },
      [&] { std::filesystem::create_symlink(folder / "roots", path); },
      [&] { std::filesystem::create_directory(path); },
      [&] {
        WriteSharedFile(".tervoxrc", "");
        std::filesystem::resize_file(path, uint64_t{1} << 40);
      },
  };
  for (const auto& make : makers) {
    make();
    TervoxRc rc;
    rc.Load(*user);
    EXPECT_EQ(rc.GetUmask(), std::nullopt);
    std::filesystem::remove(path);
  }
}

TEST_F(TervoxRcFile, WithoutAMaskTheShellIsAsked) {
  const UserPointer user = LogInAs(account.GetName());
  EXPECT_EQ(ProbeUmask(*user, *session, 031), 027u);  // discovery is off

  config->EnableUmaskDiscovery.SetValue(true);
  const std::pair<const char*, mode_t> cases[] = {
      {"echo Welcome; echo 0022", 022},
      {"printf 007", 007},
      {"printf 'umask is 0022'", 031},
      {"echo 00022", 031},
      {"echo 0999", 027},
      {"echo 1000", 027},
      {"exit 1", 031},
      {"read answer; yes error | head -c 1000000 >&2; echo 003", 003},
      {"setsid sleep 1000000 & echo 004", 004},
  };
  for (const auto& [script, mask] : cases) {
    SetShell(script);
    EXPECT_EQ(ProbeUmask(*user, *session, 031), mask) << script;
  }

  SetShell("cd / && [ \"$HOME $1\" = \"" + folder.GetPath() +
           " -c\" ] && umask 070 && eval \"$2\"");
  EXPECT_EQ(SettleUmask(), 070u);
  EXPECT_EQ(SettleUmask(002), 002u);

  AccessControlList rights;
  rights.AddAllowEntry("*", false, access_type::kLogin);
  config->AccessControl.SetValue(rights);
  ResolveLists();
  EXPECT_EQ(SettleUmask(), 027u);  // the user may run no shell
}

TEST_F(TervoxRcFile, AShellWithoutAnEndIsStopped) {
  const UserPointer user = LogInAs(account.GetName());
  config->EnableUmaskDiscovery.SetValue(true);
  const std::string endless = "sleep " + std::to_string(1'000'000 + getpid());
  SetShell("setsid " + endless + " & yes");
  EXPECT_EQ(ProbeUmask(*user, *session, 031), 027u);
  EXPECT_TRUE(server.ReapChild());
  EXPECT_TRUE(RunCommand("timeout 20 sh -c 'while pgrep -r R,S,D -f \"^" + endless +
                         "$\"; do sleep 0.1; done'"));
}

}  // namespace
