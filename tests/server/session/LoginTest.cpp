// Log-ins and log-offs of real accounts, as the FTPS and HTTPS daemons make them.

#include "server/users/UserLocale.h"
#include "server/users/UserMessages.h"
#include "server/users/VUserUnix.h"
#include "tests/server/session/SessionFixture.h"
#include "tests/support/TestAccount.h"

namespace {

class LoginTest : public SessionTest {
 protected:
  LoginTest() {
    CarryMessages({kUserMessages});
    chmod(folder_.GetPath().c_str(), 0755);
    WriteTestFile(pamFile_,
                  "auth required pam_unix.so nodelay\naccount required pam_unix.so\n"
                  "session required pam_permit.so\n");
    WriteTestFile(folder_ / "sub", "IdentProduct mine\n");
    WriteTestFile(folder_ / ".tervoxrc", "lang C.UTF-8\n");
    chmod((folder_ / ".tervoxrc").c_str(), 0644);
  }
  ~LoginTest() override { unlink(pamFile_.c_str()); }

  void Connect(const std::string& options) {
    Configure("EnableUmaskDiscovery no\nSubconfigurationUserMap {{users{" + ann_.GetName() +
              "} path\"" + folder_ / "sub" + "\"}}\n" + options);
    session_ = MakeObject<TestSession>(CreateUser);
    session_->Connect();
  }
  LoginOutcome LogIn(const TestAccount& account, const char* password) {
    return session_->LogInWithPassword(Name(account), password, service_).outcome;
  }
  static VUnicodeString Name(const TestAccount& account) {
    return VUnicodeString(account.GetName().c_str());
  }
  // All that a log-in changes in the process and the session.
  std::string GetState() const {
    const char* const login = getenv("LOGIN");
    return std::string(login ? login : "-") + " " +
           VWideToLocale(session_->GetConfig()->IdentProduct.GetValue()) +
           (HasUserLocale() ? " locale" : "") +
           (session_->GetUser()->GetPamSession() ? " pam" : "");
  }

  const TestAccount ann_{"one", "-d " + folder_.GetPath()}, bob_{"two"};
  const std::string pamFile_ = "/etc/pam.d/" + ann_.GetName();
  const VUnicodeString pamService_ = Name(ann_);
  const LoginService service_ = {pamService_.c_str(), access_type::kSftp};
  VUnknownPointer<TestSession> session_;
};

TEST_F(LoginTest, TheNextUserInheritsNothing) {
  Connect("MaximumConnectionsPerUser 1");
  const std::string before = GetState();
  VReportMessageParams refusal;
  ASSERT_EQ(LogIn(ann_, "one"), LoginOutcome::Allowed);
  EXPECT_TRUE(session_->CountUserConnection(refusal));
  EXPECT_EQ(GetState(), ann_.GetName() + " mine locale pam");
  EXPECT_EQ(server_.loginTables.GetUserConnectionCount(Name(ann_)), 1u);
  const UserPointer first = session_->GetUser();

  EXPECT_EQ(LogIn(bob_, "one"), LoginOutcome::WrongPassword);
  EXPECT_EQ(GetState(), before);
  EXPECT_EQ(server_.loginTables.GetUserConnectionCount(Name(ann_)), 0u);
  EXPECT_EQ(first->GetUserName(), Name(ann_));
  EXPECT_FALSE(first->GetPamSession());
}

TEST_F(LoginTest, ARefusalLeavesNobodyLoggedIn) {
  const std::pair<const char*, LoginOutcome> cases[] = {
      {"AccessControl {login{AllowUsers{*}}}", LoginOutcome::ServiceDenied},
      {"AccessControl {sftp{AllowUsers{*}}}", LoginOutcome::LoginDenied},
      {"DenyRoot maybe", LoginOutcome::BadSubconfiguration},
  };
  for (const auto& [subconfiguration, outcome] : cases) {
    WriteTestFile(folder_ / "sub", subconfiguration);
    Connect("");
    const std::string before = GetState();
    EXPECT_EQ(LogIn(ann_, "one"), outcome);
    EXPECT_EQ(GetState(), before);
    EXPECT_EQ(session_->AdoptLogin(Name(ann_), 022, service_).outcome, outcome);
  }
}

TEST_F(LoginTest, TheNetworksRulesHoldForAccountsMadeSinceTheClientCame) {
  const std::string late = ann_.GetName() + "b";
  WriteTestFile(folder_ / "network",
                "AccessControl {login{AllowUsers{*}} sftp{AllowUsers{*} "
                "DenyUsers{" +
                    late + "}}}");
  Connect("SubconfigurationNetworkMap {{IP 192.0.2.7, " + folder_ / "network" + "}}");
  ASSERT_TRUE(RunCommand("useradd -M -U " + late));
  EXPECT_EQ(session_->AdoptLogin(VUnicodeString(late.c_str()), 022, service_).outcome,
            LoginOutcome::ServiceDenied);
  EXPECT_TRUE(RunCommand("userdel -f " + late));
}

TEST_F(LoginTest, AnAdoptedLoginBringsItsUmaskAndNumber) {
  Connect("");
  ASSERT_EQ(session_->AdoptLogin(Name(bob_), 007, service_).outcome, LoginOutcome::Allowed);
  session_->SetSessionId(4711);
  EXPECT_TRUE(session_->AdmitUser());
  EXPECT_EQ(session_->GetUser()->GetUmask(), 007u);
  EXPECT_EQ(session_->GetUser()->GetSessionId(), 4711u);
  session_->LogOff();
}

TEST_F(LoginTest, FailuresInARowEndTheSession) {
  Connect("MaximumAuthenticationRetries 2");
  EXPECT_FALSE(session_->RecordLoginFailure());
  session_->RecordLoginSuccess("password");
  EXPECT_FALSE(session_->RecordLoginFailure());
  EXPECT_TRUE(session_->RecordLoginFailure());
}

}  // namespace
