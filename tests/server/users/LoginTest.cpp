/*
 * Tests the way of a user from the typed name through the password and PAM to the login, with its
 * refusals, log lines, environment and chroot rules. The look-up functions for users and groups
 * are replaced here, and static switches let a test make them slow, failing or more talkative.
 * These switches outlive a test, so whoever sets one in the test process must set it back. Most
 * tests make a user object, which resolves the name, then authenticate or log in and look at the
 * outcome and the report. Accounts are real ones of the system, while internal users come from the
 * server's database and work under a local account.
 */
#include <grp.h>
#include <pwd.h>

#include <csignal>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "server/interfaces/ServerMessages.h"
#include "tests/Library/VUtils/log/LogFixture.h"
#include "tests/server/users/UserFixture.h"
#include "tests/support/ChildProcess.h"

// These replace functions of the C library, and answer as a directory service would. It also knows
// bob as «BOB@corp.example», may give that domain to all names, may answer too late, and may fail
// to find users and groups.
static bool isTooLate = false, addsDomain = false;
// Zero means that the look-up works. Another value is the errno that the functions below report
// with a null result.
static int groupsError = 0, directoryError = 0;
// The real look-up goes through getpwnam_r, which isn't replaced, so this doesn't call itself. As
// with the function of the C library, the next call overwrites the result.
extern "C" passwd* getpwnam(const char* name) {
  static passwd entry;
  static char texts[4096];
  passwd* found = nullptr;
  if (isTooLate) raise(SIGALRM);
  std::string own = std::string(name).substr(0, std::string(name).find("@corp.example"));
  if (own != name) std::ranges::transform(own, own.begin(), tolower);
  errno = getpwnam_r(own.c_str(), &entry, texts, sizeof texts, &found);
  // Static, because pw_name points into this string after the function has returned.
  static std::string fullName;
  if (found && addsDomain) found->pw_name = (fullName = own + "@corp.example").data();
  // With an error set, a name is still found if it is written as the system knows it. With the
  // domain added, own differs from name and the caller gets the error.
  if (!directoryError || (found && own == name)) return found;
  errno = directoryError;
  return nullptr;
}
extern "C" group* getgrnam(const char* name) {
  static group entry;
  static char texts[4096];
  group* found = nullptr;
  // An error skips the look-up, so found stays null. For a name that doesn't exist, getgrnam_r
  // returns 0 and found is null too, which tells the two cases apart.
  errno = groupsError ? groupsError : getgrnam_r(name, &entry, texts, sizeof texts, &found);
  return found;
}

namespace {

struct Login : UserTest {
  // The file is written anew, so each call replaces the list by this one name.
  void Deny(const std::string& name) {
    const std::string path = folder / "denied";
    WriteTestFile(path, name + "\n");
    chmod(path.c_str(), 0600);
    config->ReloadDenyUsersList(Wide(path).c_str());
  }
};

TEST_F(Login, PasswordsAreCheckedByPam) {
  const TestAccount account("secret");
  const UserPointer user = MakeUser(account.GetName());
  EXPECT_TRUE(user->Authenticate("secret", GetService()));
  EXPECT_FALSE(user->Authenticate("Secret", GetService()));
  EXPECT_FALSE(user->Authenticate("", GetService()));
  // The right password must still work on the same object after two wrong ones.
  EXPECT_TRUE(user->Authenticate("secret", GetService()));
  EXPECT_FALSE(MakeUser("tvx-nobody")->Authenticate("secret", GetService()));
  // The second argument is the client's host. Without one, even the right password is refused.
  EXPECT_FALSE(MakeUser(account.GetName(), "")->Authenticate("secret", GetService()));

  // If PAM asks for no password, only an empty one is right.
  SetPamService("", "pam_permit.so");
  EXPECT_FALSE(MakeUser(account.GetName())->Authenticate("secret", GetService()));
  EXPECT_FALSE(MakeUser(account.GetName())->Authenticate("", GetService()));
  // By default the blank password was refused a line above, although PAM would have let it pass.
  config->DisallowBlankPasswords.SetValue(false);
  EXPECT_TRUE(MakeUser(account.GetName())->Authenticate("", GetService()));
}

// PAM has less work with a name that no account has, and the client mustn't notice.
TEST_F(Login, RefusesMissingNamesNoSoonerThanOthers) {
  const VFileTime start = VGetMonotonicTime();
  EXPECT_FALSE(MakeUser("tvx-nobody")->Authenticate("secret", GetService()));
  // This is a lower bound of 250 milliseconds. There is no upper one, as a busy machine may take
  // longer.
  EXPECT_GE(VGetElapsedSince(start), uint64_t{250} * kFileTimeMillisecond);
}

TEST_F(Login, PamLetsNobodyInWithoutAPasswordUnlessThatIsAllowed) {
  // The account has an empty password and nullok makes pam_unix accept it, so that the server's
  // setting alone decides.
  const TestAccount account("", "-p ''");
  SetPamService("", "pam_unix.so nodelay nullok");
  const UserPointer user = MakeUser(account.GetName());
  VReportMessageParams report;
  PamSession* const pam = user->StartPam(GetService(), report);
  ASSERT_TRUE(pam);
  // Both turns use the same PAM session, so the setting has to take effect at each call of
  // Authenticate and not just when the session was started.
  for (const bool isDisallowed : {true, false}) {
    config->DisallowBlankPasswords.SetValue(isDisallowed);
    EXPECT_EQ(pam->Authenticate() != PAM_SUCCESS, isDisallowed);
  }
}

TEST_F(Login, AnAccountHasOneNameHoweverTheUserTypesIt) {
  // This path is there for the expected log line. The list itself is loaded by Deny from a file in
  // the test's folder.
  config->DenyUsersFile.SetValue(L"/denied");
  const TestAccount account("secret");
  const std::string& name = account.GetName();
  VUnicodeString alias = Wide(name + "@corp.example");
  alias.MakeUpper();
  alias.Replace(L"@CORP.EXAMPLE", L"@corp.example");
  const UserPointer user = CreateUser(7);
  user->SetClientHost("192.0.2.7");
  EXPECT_EQ(user->SetUserName(alias, true), UserNameOutcome::New);
  EXPECT_EQ(user->SetUserName(alias, true), UserNameOutcome::Same);
  EXPECT_EQ(user->GetUserName(), Wide(name));
  EXPECT_EQ(user->GetDisplayName(), Wide(name));
  EXPECT_TRUE(user->Authenticate("secret", GetService()));

  const auto log = MakeObject<RecordingDestination>();
  log->AddTopic(topic::kAuthentication, L"auth");
  GetReportRouter().AddDestination(log.Get());
  // Either spelling in the list must stop either spelling typed by the client, and the log names
  // the account in the same way in all four cases.
  for (const std::string& denied : {name, name + "@corp.example"}) {
    Deny(denied);
    for (const VUnicodeString& typed : {alias, Wide(name)}) {
      EXPECT_EQ(user->SetUserName(typed, true), UserNameOutcome::Refused)
          << denied << ", " << typed;
      // A refused name leaves no user behind, although the object had one that could authenticate
      // before.
      EXPECT_FALSE(user->Exists());
      EXPECT_EQ(log->texts.back(),
                "101 00007: Connection for " + name +
                    " rejected by Deny Users file '/denied' (client 192.0.2.7)\n");
    }
  }
  GetReportRouter().RemoveDestination(log.Get());

  Deny(name);
  // Now the account's own name comes back with the domain, while the list has it without. The user
  // must be refused all the same.
  addsDomain = true;
  EXPECT_EQ(user->SetUserName(alias, true), UserNameOutcome::Refused);
  addsDomain = false;
}

TEST_F(Login, ANewUserNameDropsTheOldLogin) {
  const TestAccount both("unix"), other("other");
  // The two passwords differ, so that it shows which of the two users has been checked.
  AddInternalUser(both.GetName(), L"internal");
  config->UserDatabaseLocalUserName.SetValue(Wide(other.GetName()));

  // The internal user comes before the account of the same name.
  const UserPointer user = MakeUser(both.GetName());
  EXPECT_TRUE(user->IsInternalUser());
  EXPECT_EQ(user->GetDisplayName(), Wide("<internal>\\" + both.GetName()));
  EXPECT_EQ(user->GetAccountName(), Wide(other.GetName()));
  EXPECT_FALSE(user->Authenticate("unix", GetService()));
  EXPECT_TRUE(user->Authenticate("internal", GetService()));

  VReportMessageParams report;
  ASSERT_TRUE(user->StartPam(GetService(), report));
  user->SetAuthenticatedKey(SSH2::CreatePublicKey("ssh-ed25519"));
  // The same name again must keep the login so far, here the key. A new name further down drops
  // the key and the PAM session.
  EXPECT_EQ(user->SetUserName(Wide(both.GetName()), true), UserNameOutcome::Same);
  EXPECT_TRUE(user->GetAuthenticatedKey());

  EXPECT_EQ(user->SetUserName(Wide(other.GetName()), true), UserNameOutcome::New);
  EXPECT_FALSE(user->IsInternalUser());
  EXPECT_FALSE(user->GetPamSession());
  EXPECT_FALSE(user->GetAuthenticatedKey());
  EXPECT_FALSE(user->Authenticate("internal", GetService()));
  EXPECT_TRUE(user->Authenticate("other", GetService()));

  Deny(both.GetName());
  // The second turn repeats a name that was just refused. It must be refused again and not be
  // taken for the same user as before.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(user->SetUserName(Wide(both.GetName()), true), UserNameOutcome::Refused);
    EXPECT_FALSE(user->Exists());
    EXPECT_FALSE(user->GetPamSession());
  }
  EXPECT_EQ(LogIn(*user, report), AccountOutcome::NotFound);
}

// These calls get SIGALRM at once instead of after the time-out. Without a LoginWatchdog, the
// signal would kill the process.
TEST_F(Login, WhatAnswersTooLateEndsTheProcess) {
  EXPECT_EQ(RunInChild([&] {
              // This is set in the child, so the flag of the test process stays false.
              isTooLate = true;
              MakeUser("somebody");
              return false;
            }),
            W_EXITCODE(kLoginStuck, 0));
  const TestAccount account("", "-d /");
  // pam_exec runs the script when the session is closed. The script's parent is the process that
  // is logging the user off, and so the signal arrives during LogOff.
  SetPamService("session optional pam_exec.so type=close_session " +
                WriteSharedFile("late", "#!/bin/sh\nkill -ALRM $PPID\n"));
  EXPECT_EQ(RunInChild([&] {
              LogInAs(account.GetName())->LogOff();
              return false;
            }),
            W_EXITCODE(kLoginStuck, 0));
}

TEST_F(Login, EachAccountAndServiceHasItsOwnPamSession) {
  const TestAccount account("secret");
  const UserPointer user = MakeUser(account.GetName());
  VReportMessageParams report;
  PamSession* const pam = user->StartPam(GetService(), report);
  ASSERT_TRUE(pam);
  // A second call for the same service gives back the session that is there. For another service,
  // the session must be made out for that service and this account.
  EXPECT_EQ(user->StartPam(GetService(), report), pam);
  EXPECT_TRUE(user->StartPam(L"other", report)->IsFor("other", account.GetName().c_str()));
}

TEST_F(Login, AccountRulesSeeTheClientsHost) {
  const TestAccount account;
  // The first rule that matches decides. LOCAL stands in it because PAM may take a login without a
  // host for a local one; the last case below expects that an unknown host doesn't get in this
  // way.
  WriteTestFile(folder / "access", "+:ALL:192.0.2.7 LOCAL\n-:ALL:ALL\n");
  SetPamService("account required pam_access.so accessfile=" + (folder / "access"));
  const std::pair<const char*, AccountOutcome> cases[] = {
      {"192.0.2.7", AccountOutcome::Allowed},
      {"192.0.2.8", AccountOutcome::PamFailure},
      {"", AccountOutcome::PamFailure},
  };
  for (const auto& [host, outcome] : cases) {
    VReportMessageParams report;
    EXPECT_EQ(LogIn(*MakeUser(account.GetName(), host), report), outcome) << host;
  }
}

TEST_F(Login, RefusalsSayWhy) {
  const TestAccount account("", "-d /"), barred;
  AccessControlList rights;
  // Everybody may do everything, and the second entry takes the login from one account.
  rights.AddAllowEntry("*", false, access_type::kAll);
  rights.AddDenyEntry(barred.GetName().c_str(), false, access_type::kLogin);
  config->AccessControl.SetValue(rights);
  ResolveLists();

  // A message identifier of 0 means that the report stayed empty, as after a login that worked. A
  // refusal by the access list leaves it empty too.
  const auto expect = [&](const std::string& name, AccountOutcome outcome, uint32_t message) {
    VReportMessageParams report;
    EXPECT_EQ(LogIn(*MakeUser(name), report), outcome) << name;
    EXPECT_EQ(report.GetMessageId(), message) << name;
  };
  expect(account.GetName(), AccountOutcome::Allowed, 0);
  expect(barred.GetName(), AccountOutcome::AccessDenied, 0);
  expect("tvx-nobody", AccountOutcome::NotFound, msg::UnknownUserError);

  SetNologinFileForTests(folder.GetPath().c_str());  // any existing path will do
  expect(account.GetName(), AccountOutcome::LoginsDisabled, msg::LoginsDisabled);
  expect("root", AccountOutcome::Allowed, 0);
  // The usual path is back, so the next refusal comes from the PAM session, whose required module
  // doesn't exist. The client sees the same outcome and message as before.
  SetNologinFileForTests("/etc/nologin");
  SetPamService("session required tvx_missing.so");
  expect(account.GetName(), AccountOutcome::LoginsDisabled, msg::LoginsDisabled);
  SetPamService("");

  config->DenyRoot.SetValue(true);
  expect("root", AccountOutcome::RootDenied, msg::RootAccessDenied);
  VReportMessageParams report;
  // This asks the root rule alone, without a login, and it must leave other accounts alone.
  EXPECT_FALSE(MakeUser("root")->CheckRootLogin(*session, report));
  EXPECT_TRUE(MakeUser(account.GetName())->CheckRootLogin(*session, report));

  // The client must pass further methods first, so "Deny Root" isn't asked yet.
  EXPECT_EQ(MakeUser("root")->LogIn(*session, true, "password", GetService(), report),
            AccountOutcome::FurtherAuthenticationNeeded);
  EXPECT_STREQ(report.GetText(),
               L"00007: password for user root accepted, further authentication needed\n");
  // If the client is banned by now, it doesn't learn that its password was right.
  session->isBanned = true;
  // Covers a step that needs further methods as well as the last one.
  for (const bool partial : {true, false}) {
    EXPECT_EQ(
        MakeUser(account.GetName())->LogIn(*session, partial, "password", GetService(), report),
        AccountOutcome::AccessDenied);
  }
}

TEST_F(Login, InternalUsersNeedTheirAccount) {
  const auto log = MakeObject<RecordingDestination>();
  log->AddTopic(topic::kConnection, L"conn");
  GetReportRouter().AddDestination(log.Get());
  AddInternalUser("Ann", L"secret");
  // Each pair has the configured account and what the log shows in its place. An empty setting
  // gets a text of its own, as there is no name to show.
  const std::pair<const char*, const char*> cases[] = {
      {"", "(UserDatabaseLocalUserName is not set)"}, {"tvx-nobody", "tvx-nobody"}};
  for (const auto& [name, logged] : cases) {
    config->UserDatabaseLocalUserName.SetValue(Wide(name));
    VReportMessageParams report;
    // The whole list is compared below, so lines of the turn before must be gone.
    log->texts.clear();
    // The internal user exists, so the outcome isn't NotFound. What is missing is the local
    // account to work under.
    EXPECT_EQ(LogIn(*MakeUser("Ann"), report), AccountOutcome::LoginsDisabled);
    EXPECT_EQ(log->texts, std::vector{std::string("100 00007: Username lookup failed for user ") +
                                      logged + ": No such file or directory\n"});
  }
  GetReportRouter().RemoveDestination(log.Get());
}

TEST_F(Login, AChangedPasswordHoldsBetweenTwoStepsOfALogin) {
  const TestAccount local;
  config->UserDatabaseLocalUserName.SetValue(Wide(local.GetName()));
  AddInternalUser("Ann", L"old");
  const UserPointer user = MakeUser("Ann");
  EXPECT_TRUE(user->Authenticate("old", GetService()));
  VReportMessageParams report;
  // This is a copy. The database changes when UpdateUser writes it back, after the user has
  // already passed with the old password.
  UserDatabaseUser changed = *config->UserDatabaseFile.GetUserDatabase().GetUser(L"Ann");
  EXPECT_TRUE(changed.SetPassword(L"new", report));
  EXPECT_TRUE(config->UserDatabaseFile.GetUserDatabase().UpdateUser(L"Ann", changed, report));
  EXPECT_EQ(LogIn(*user, report), AccountOutcome::AccessDenied);
  // The name is the same, but the entry behind it has changed, so the object must take it up as
  // new. After that the new password counts.
  EXPECT_EQ(user->SetUserName(L"Ann", true), UserNameOutcome::New);
  EXPECT_TRUE(user->Authenticate("new", GetService()));
  EXPECT_EQ(LogIn(*user, report), AccountOutcome::Allowed);
}

TEST_F(Login, EachInternalUserHasAnOwnHome) {
  const TestAccount local;
  AddInternalUser("Ann", L"secret");
  config->UserDatabaseLocalUserName.SetValue(Wide(local.GetName()));
  // $user stands for the name as the database has it: the client types "ann" and the home is
  // Ann/files.
  config->UserDatabaseHomeDirectory.SetValue(Wide(folder / "$user/files"));
  chmod(folder.GetPath().c_str(), 0777);

  setenv("TZ", "UTC", 1);
  // This is the server's own HOME. It must not get into the user's environment, which has the new
  // home instead.
  setenv("HOME", "/root", 1);
  const UserPointer user = LogInAs("ann");
  const std::string home = folder / "Ann/files";
  EXPECT_EQ(user->GetHomeDirectory(false), Wide(home));
  struct stat status = {};
  stat(home.c_str(), &status);
  EXPECT_EQ(status.st_uid, user->GetUid());
  // The mask 07777 also covers the set-id and sticky bits. 0777 without 027 is 0750.
  EXPECT_EQ(status.st_mode & 07777, 0750u);  // by "Default Umask"

  const EnvironmentTable expected = {
      {"HOME", home.c_str()},
      {"LOGIN", "<internal>\\Ann"},
      {"LOGNAME", "<internal>\\Ann"},
      {"USER", "<internal>\\Ann"},
      {"SHELL", "/bin/sh"},
      {"TZ", "UTC"},
      {"PATH", "/usr/bin:/bin:/usr/sbin:/sbin:/usr/local/bin"},
  };
  EXPECT_EQ(user->GetEnvironment(), expected);
  EXPECT_STREQ(getenv("LOGNAME"), "<internal>\\Ann");
  EXPECT_STREQ(getenv("HOME"), "/root");  // commands of triggers run as root
}

// Root is excepted, so that the administrator can repair the look-up.
TEST_F(Login, AllUsersAreChrootedIfAGroupCannotBeLookedUp) {
  const TestAccount account;
  config->ChrootGroups.SetValue({L"nogroup"});
  // With 0 the group is found and the account isn't in it, so the user isn't chrooted. The other
  // two errors leave the membership open, and then the user is.
  for (const int error : {EIO, 0, ENOENT}) {  // a missing name also gives ENOENT
    groupsError = error;
    EXPECT_EQ(LogInAs(account.GetName())->IsChrooted(*config), error != 0) << error;
    EXPECT_FALSE(LogInAs("root")->IsChrooted(*config)) << error;
  }
  groupsError = 0;
}

TEST_F(Login, WithoutTheDirectoryServiceNamesMatchOnlyAsWritten) {
  const TestAccount account;
  const std::string& name = account.GetName();
  for (const int error : {0, ECONNREFUSED}) {
    directoryError = error;
    config->ChrootUsers.SetValue({Wide(name + "@corp.example").c_str()});
    // The name with the domain leads to the account only while the directory answers. Once it
    // fails, the entry matches nobody here.
    EXPECT_EQ(LogInAs(name)->IsChrooted(*config), error == 0);
    // The first entry can't be found in either turn, and must not keep the second from matching.
    config->ChrootUsers.SetValue({L"tvx-absent", Wide(name).c_str()});
    EXPECT_TRUE(LogInAs(name)->IsChrooted(*config));
  }
  directoryError = 0;
}

TEST_F(Login, ListsNameUsersAndTheirGroups) {
  const TestAccount account("", "-G daemon");
  const VUnicodeString name = Wide(account.GetName());
  AddInternalUser("ann", L"secret");
  config->UserDatabaseLocalUserName.SetValue(name);
  const UserPointer user = MakeUser(account.GetName()), internal = MakeUser("ann"),
                    nobody = MakeUser("tvx-nobody");

  EXPECT_TRUE(user->IsInUserOrGroupList({L"x", name.c_str()}, {}));
  EXPECT_TRUE(user->IsInUserOrGroupList({Wide(account.GetName() + "@corp.example").c_str()}, {}));
  // An account has a group of its own name, so the name also matches in the list of groups.
  EXPECT_TRUE(user->IsInUserOrGroupList({}, {name.c_str()}));
  EXPECT_TRUE(user->IsInUserOrGroupList({}, {L"x", L"daemon"}));
  // The lists are kept apart: the user is in the group daemon, but that name counts nothing among
  // the users. Nor does the group root match.
  EXPECT_FALSE(user->IsInUserOrGroupList({L"daemon"}, {L"root"}));
  EXPECT_TRUE(user->IsInUserOrGroupList({L"*"}, {}));
  addsDomain = true;
  EXPECT_TRUE(MakeUser(account.GetName())->IsInUserOrGroupList({name.c_str()}, {}));
  addsDomain = false;
  // The star covers users that exist, so a name without an account isn't in the list.
  EXPECT_FALSE(nobody->IsInUserOrGroupList({L"*"}, {}));

  AccessControlList byName, byGroup;
  // The flag tells whether the entry names a group, and 1 is the access right that is asked for
  // below.
  byName.AddAllowEntry("ann", false, 1);
  byGroup.AddAllowEntry("daemon", true, 1);
  VReportMessageParams error;
  for (AccessControlList* list : {&byName, &byGroup}) {
    list->ResolveEntries(&config->UserDatabaseFile.GetUserDatabase(),
                         AccessControlList::Warnings::Log, error);
  }
  EXPECT_TRUE(internal->CheckAccess(byName, 1));
  // The internal user works under this account, yet a right given to her by name doesn't pass to
  // the account.
  EXPECT_FALSE(user->CheckAccess(byName, 1));
  EXPECT_TRUE(internal->HasDirectGrant(byName, 1));
  EXPECT_TRUE(user->CheckAccess(byGroup, 1));
  // The right comes from a group, so the user has it, but not directly.
  EXPECT_FALSE(user->HasDirectGrant(byGroup, 1));
  EXPECT_FALSE(nobody->CheckAccess(byGroup, 1));
}

}  // namespace
