#pragma once

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "config/ConfigMessages.h"
#include "config/accounts/AccountMessages.h"
#include "config/accounts/UserDatabaseFile.h"
#include "config/profile/ProfileMessages.h"
#include "server/interfaces/ServerMessages.h"
#include "server/users/UserMessages.h"
#include "server/users/VUserUnix.h"
#include "tests/support/FakeServer.h"
#include "tests/support/FakeSession.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/TestAccount.h"

// A configuration in force, a PAM service of the test's own, and a session for users to log in to.
class UserTest : public testing::Test {
 protected:
  UserTest() {
    CarryMessages(
        {kAccountMessages, kConfigMessages, kProfileMessages, kServerMessages, kUserMessages});
    config->EnableUmaskDiscovery.SetValue(false);
    config->DefaultUmask.SetValue(027);
    SetServerConfig(config);
    SetPamService("");
  }
  ~UserTest() override {
    while (server.ReapChild()) {
    }
    SetServerConfig(nullptr);
    unlink(("/etc/pam.d/" + service_).c_str());
  }

  void SetPamService(const std::string& accountRules, const char* auth = "pam_unix.so nodelay") {
    WriteTestFile("/etc/pam.d/" + service_, std::string("auth required ") + auth + "\n" +
                                                accountRules + "\naccount required pam_unix.so\n" +
                                                "session required pam_permit.so\n");
  }
  const wchar_t* GetService() const { return wideService_.c_str(); }

  UserPointer MakeUser(const std::string& name, const char* host = "192.0.2.7") {
    UserPointer user = CreateUser(7);
    user->SetClientHost(host);
    user->SetUserName(Wide(name), /*checkDeniedUsers=*/true);
    session->user = user;
    return user;
  }
  // Logs in as if a public key had been accepted.
  AccountOutcome LogIn(IUser& user, VReportMessageParams& report) {
    return user.LogIn(*session, false, "publickey", GetService(), report);
  }
  UserPointer LogInAs(const std::string& name) {
    UserPointer user = MakeUser(name);
    VReportMessageParams report;
    EXPECT_EQ(LogIn(*user, report), AccountOutcome::Allowed) << report.GetText();
    return user;
  }

  // Looks up the accounts that the access lists name.
  void ResolveLists() {
    VReportMessageParams error;
    EXPECT_TRUE(config->ResolveAccessLists(AccessControlList::Warnings::Log, error));
  }
  void AddInternalUser(const std::string& name, const wchar_t* password) {
    auto& database = config->UserDatabaseFile.GetUserDatabase();
    database.SetEnabled(true);
    VReportMessageParams error;
    UserDatabaseUser user;
    EXPECT_TRUE(user.SetName(Wide(name), error) && user.SetPassword(password, error) &&
                database.AddUser(user, error));
  }

  // Writes a file that every user may read and run, whatever the umask.
  std::string WriteSharedFile(const std::string& name, const std::string& text) {
    const std::string path = folder / name;
    WriteTestFile(path, text);
    chmod(path.c_str(), 0755);
    return path;
  }

  static VUnicodeString Wide(const std::string& text) { return VUnicodeString(text.c_str()); }

  const std::shared_ptr<KovelConfig> config = std::make_shared<KovelConfig>();
  FakeServer server;
  const VUnknownPointer<FakeSession> session = MakeObject<FakeSession>();
  const TemporaryFolder folder;

 private:
  const std::string service_ = "tvx" + std::to_string(getpid());
  const std::wstring wideService_{service_.begin(), service_.end()};
};
