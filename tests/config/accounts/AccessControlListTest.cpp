/*
 * Checks how an access control list turns names into accounts and answers which rights a user has.
 * The two replaced C functions stand between the list and the system's accounts, so a test can
 * make look-ups fail through accountsError, count them in lookUps, or offer accounts that the
 * machine lacks. The fixture joins a list, an internal user database and a recorded log. A test
 * adds entries, calls Resolve and then asks with a TestUser. Entries grant nothing before Resolve,
 * and a change of the database shows in the answers after the next one.
 */
#include "config/accounts/AccessControlList.h"

#include <grp.h>
#include <gtest/gtest.h>
#include <pwd.h>

#include "Library/VUtils/log/Report.h"
#include "config/accounts/AccountMessages.h"
#include "config/accounts/UserDatabaseFile.h"
#include "config/profile/ReadConfigFile.h"
#include "tests/Library/VUtils/log/LogFixture.h"

// These two replace the C library's functions. They can fail, and they know a directory service
// with all users «far-…» and the group «far», in which root is also called «root@corp».
static int accountsError = 0, lookUps = 0;
// As with the C function, the result lives in static storage that the next call overwrites. A
// «far-…» user borrows the record of nobody but bears the name that was asked for, while root@corp
// gives a record that says root. By that difference another spelling can be noticed.
extern "C" passwd* getpwnam(const char* name) {
  ++lookUps;
  static passwd entry;
  static char texts[4096];
  passwd* found = nullptr;
  const bool isFar = std::string_view(name).starts_with("far-");
  const char* const local = name == std::string_view("root@corp") ? "root" : name;
  // getpwnam_r returns its error number instead of setting errno. With accountsError set it isn't
  // called and found stays null, just as for a name that is missing, so errno is the only hint of
  // the difference.
  errno = accountsError ? accountsError
                        : getpwnam_r(isFar ? "nobody" : local, &entry, texts, sizeof texts, &found);
  if (found && isFar) found->pw_name = const_cast<char*>(name);
  return found;
}
extern "C" group* getgrnam(const char* name) {
  static group entry;
  static char texts[4096];
  group* found = nullptr;
  // The group «far» borrows the number of the system's group daemon. Group look-ups are not
  // counted.
  const bool isFar = name == std::string_view("far");
  errno = accountsError ? accountsError
                        : getgrnam_r(isFar ? "daemon" : name, &entry, texts, sizeof texts, &found);
  return found;
}

namespace {

constexpr uint32_t kNoAccount = 4711;

// Plays either a system user, known by name and group number, or an internal one, known by its
// identifier. An internal user keeps the default name and group, so an entry for the system's
// account of the same name doesn't match it.
class TestUser : public IUserInfo {
 public:
  TestUser(const char* name, gid_t group) : name_(name), group_(group) {}
  explicit TestUser(const UserDatabaseEntity& internal)
      : identifier_(internal.GetSecurityIdentifier()) {}

  bool MatchesUser(const VString& account) const override { return account == name_; }
  bool MatchesGroup(gid_t gid) const override { return gid == group_; }
  bool MatchesIdentifier(const VSecurityIdentifier& identifier) const override {
    return identifier == identifier_;
  }

 private:
  VString name_ = "transfer";  // the account of all internal users
  gid_t group_ = kNoAccount;
  VSecurityIdentifier identifier_;
};

class AccessControlListTest : public testing::Test {
 protected:
  AccessControlListTest() {
    CarryMessages({kAccountMessages});
    log_->AddTopic(topic::kWarning, L"warn");
    GetReportRouter().AddDestination(log_.Get());
  }
  // The router is shared beyond one test, so it must not keep a destination whose fixture is gone.
  ~AccessControlListTest() override { GetReportRouter().RemoveDestination(log_.Get()); }

  bool Resolve(AccessControlList::Warnings warnings = AccessControlList::Warnings::Log) {
    return list_.ResolveEntries(&database_, warnings, error_);
  }
  // The user is fetched back from the database, as the TestUser needs the identifier under which
  // it is stored there.
  TestUser AddInternalUser(const wchar_t* name) {
    UserDatabaseUser user;
    user.SetName(name, error_);
    EXPECT_TRUE(database_.AddUser(user, error_));
    return TestUser(*database_.GetUser(name));
  }

  const VUnknownPointer<RecordingDestination> log_ = MakeObject<RecordingDestination>();
  UserDatabaseFile database_;
  AccessControlList list_;
  VReportMessageParams error_;
  const TestUser root_{"root", 0};
  const TestUser stranger_{"stranger", kNoAccount};
};

TEST_F(AccessControlListTest, DenyWinsAndAllowAddsUp) {
  EXPECT_FALSE(list_.IsAccessAllowed(root_, 1));
  list_.AddAllowEntry("*", false, 0x1);
  list_.AddAllowEntry("root", true, 0x2);
  list_.AddAllowEntry("root", false, 0x4);
  list_.AddAllowEntry("root", false, 0x18);
  EXPECT_FALSE(list_.IsAccessAllowed(root_, 1));  // nothing is resolved yet
  ASSERT_TRUE(Resolve());
  // 0x1F is put together from 0x1 of "*", 0x2 of the group and 0x4 and 0x18 of the user. 0x3F asks
  // for 0x20 too, which no entry gives, and one missing right refuses the whole request.
  EXPECT_TRUE(list_.IsAccessAllowed(root_, 0x1F));
  EXPECT_FALSE(list_.IsAccessAllowed(root_, 0x3F));
  EXPECT_TRUE(list_.IsAccessAllowed(stranger_, 0x1));
  EXPECT_FALSE(list_.IsAccessAllowed(stranger_, 0x3));

  // All of the rights must come from one entry, and from a user's.
  EXPECT_TRUE(list_.IsGrantedByUserEntry(root_, 0x14));
  // 0x2 comes from the group and 0x5 needs the 0x1 of "*". The 0x14 above spans two calls of
  // AddAllowEntry, so what is added for one user counts as a single entry: 0x4 | 0x18 = 0x1C.
  EXPECT_FALSE(list_.IsGrantedByUserEntry(root_, 0x2));
  EXPECT_FALSE(list_.IsGrantedByUserEntry(root_, 0x5));

  list_.AddDenyEntry("root", true, 0x8);
  ASSERT_TRUE(Resolve());
  // 0x9 is refused for its denied bit 0x8, though 0x1 is still allowed. 0x17 is 0x1F without that
  // bit.
  EXPECT_FALSE(list_.IsAccessAllowed(root_, 0x9));
  EXPECT_TRUE(list_.IsAccessAllowed(root_, 0x17));
  list_.Clear();
  EXPECT_FALSE(list_.IsAccessAllowed(root_, 1));
}

TEST_F(AccessControlListTest, InternalAccountsHideThoseOfTheSystem) {
  // The entries say "root", so the internal "Root" is found without regard to case. It takes the
  // user entry from the system's root, but as it is no group, the group entry still means the
  // system's.
  const TestUser internal = AddInternalUser(L"Root");
  list_.AddAllowEntry("root", false, 0x1);
  list_.AddAllowEntry("root", true, 0x2);  // the group
  list_.AddAllowEntry("ALL_INTERNAL_USERS", true, 0x4);
  ASSERT_TRUE(Resolve());
  EXPECT_TRUE(list_.IsAccessAllowed(internal, 0x1));
  EXPECT_FALSE(list_.IsAccessAllowed(root_, 0x1));
  EXPECT_TRUE(list_.IsAccessAllowed(root_, 0x2));
  // Made from the group itself, this TestUser matches the group's identifier as a member would.
  const TestUser member(database_.GetAllUsersGroup());
  EXPECT_TRUE(list_.IsAccessAllowed(member, 0x4));

  // A deny entry is for both accounts.
  list_.AddAllowEntry("*", false, 0x8);
  list_.AddDenyEntry("root", false, 0x8);
  ASSERT_TRUE(Resolve());
  EXPECT_FALSE(list_.IsAccessAllowed(root_, 0x8));
  EXPECT_FALSE(list_.IsAccessAllowed(internal, 0x8));

  accountsError = ENOENT;  // as if a directory service were down
  ASSERT_TRUE(Resolve());
  EXPECT_FALSE(list_.IsAccessAllowed(root_, 0x8));
  accountsError = 0;

  // With the database switched off the names are the system's again.
  ASSERT_TRUE(list_.ResolveEntries(nullptr, AccessControlList::Warnings::Log, error_));
  // 0x3 needs the user entry and the group entry, so both must mean the system's accounts now.
  EXPECT_TRUE(list_.IsAccessAllowed(root_, 0x3));
  EXPECT_FALSE(list_.IsAccessAllowed(internal, 0x1));
}

// One entry changes its owner with the database: first the system's root, then the internal one,
// and after its deletion the system's again. Each step needs a new Resolve.
TEST_F(AccessControlListTest, LogInsFollowTheDatabase) {
  constexpr auto kSilently = AccessControlList::Warnings::Omit;
  list_.AddAllowEntry("root", false, 0x1);
  ASSERT_TRUE(Resolve());
  EXPECT_TRUE(list_.IsAccessAllowed(root_, 0x1));

  const TestUser internal = AddInternalUser(L"root");
  ASSERT_TRUE(Resolve(kSilently));
  EXPECT_FALSE(list_.IsAccessAllowed(root_, 0x1));
  EXPECT_TRUE(list_.IsAccessAllowed(internal, 0x1));
  ASSERT_TRUE(database_.DeleteUser(L"root"));
  ASSERT_TRUE(Resolve(kSilently));
  EXPECT_FALSE(list_.IsAccessAllowed(internal, 0x1));
  EXPECT_TRUE(list_.IsAccessAllowed(root_, 0x1));
}

TEST_F(AccessControlListTest, FindsAccountsThatAreMadeLater) {
  constexpr auto kSilently = AccessControlList::Warnings::Omit;
  list_.AddAllowEntry("*", false, 0x1);
  list_.AddDenyEntry("tervox-late", false, 0x1);
  ASSERT_TRUE(Resolve());
  EXPECT_EQ(log_->texts,
            std::vector<std::string>{
                "1 Parse ACL: Could not resolve user name tervox-late: User name not found\n"});
  ForgetConfigWarnings();
  ASSERT_TRUE(Resolve(kSilently));
  EXPECT_EQ(log_->texts.size(), 1u);

  const TestUser late = AddInternalUser(L"tervox-late");
  // The deny entry isn't tied to the new account until the next Resolve, so "*" still lets the
  // user in.
  EXPECT_TRUE(list_.IsAccessAllowed(late, 0x1));
  ASSERT_TRUE(Resolve(kSilently));
  EXPECT_FALSE(list_.IsAccessAllowed(late, 0x1));
}

TEST_F(AccessControlListTest, TellsOfOtherSpellings) {
  list_.AddAllowEntry("root@corp", false, 0x1);
  ASSERT_TRUE(Resolve());
  EXPECT_TRUE(list_.IsAccessAllowed(root_, 0x1));
  EXPECT_EQ(log_->texts,
            std::vector<std::string>{"1 'root@corp' is the account 'root'.  Write that name, as no "
                                     "other spelling counts while the directory is down\n"});
}

// A list may name thousands of users, and every log-in would look all of them up.
TEST_F(AccessControlListTest, LogInsLookUpNoAccountThatWasFound) {
  for (const char* name : {"root", "daemon", "far-ann"}) list_.AddAllowEntry(name, false, 0x1);
  ASSERT_TRUE(Resolve());
  // Reset after the first Resolve, so that only the look-ups of the second are counted.
  lookUps = 0;
  ASSERT_TRUE(Resolve(AccessControlList::Warnings::Omit));
  EXPECT_EQ(lookUps, 0);
  EXPECT_TRUE(list_.IsAccessAllowed(root_, 0x1));
}

TEST_F(AccessControlListTest, WhileADirectoryIsDownNoRestrictionEnds) {
  const TestUser ann("ann", kNoAccount);
  list_.AddAllowEntry("*", false, 0x3);
  list_.AddDenyEntry("ann", false, 0x1);
  list_.AddDenyEntry("far", true, 0x2);
  // The success in the middle matters: with ENOENT the group «far» is denied again, although it
  // was found one round earlier. The entry for ann holds in each round, whereas 0x2 is open to her
  // only when «far» can be looked up and turns out not to be her group.
  for (const int error : {EIO, 0, ENOENT}) {  // ENOENT is also said of a name that is missing
    accountsError = error;
    EXPECT_TRUE(Resolve(AccessControlList::Warnings::Omit));
    EXPECT_FALSE(list_.IsAccessAllowed(ann, 0x1)) << error;
    EXPECT_EQ(list_.IsAccessAllowed(ann, 0x2), error == 0) << error;
    EXPECT_TRUE(list_.IsAccessAllowed(root_, 0x3)) << error;  // root must be able to repair it
  }
  accountsError = 0;

  list_.AddAllowEntry("*", true, 0x1);
  EXPECT_TRUE(Resolve());
  // "*" may be allowed as a group but not denied as one. Resolve fails for it in both modes, so
  // Omit holds back warnings and not errors.
  list_.AddDenyEntry("*", true, 0x1);
  for (const auto warnings :
       {AccessControlList::Warnings::Omit, AccessControlList::Warnings::Log}) {
    EXPECT_FALSE(Resolve(warnings));
    EXPECT_EQ(error_.GetMessageId(), msg::EveryoneIsNoGroup);
  }
}

}  // namespace
