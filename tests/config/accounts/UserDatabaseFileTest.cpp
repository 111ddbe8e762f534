/*
 * Checks the user database as a file: the text it writes, what it accepts when reading, how it
 * notices changes by others, and how several editors take turns. OpenDatabase gives a test a
 * database on a path in its own temporary folder, with identifiers that can be foretold. An edit
 * in turn goes through UseTemporaryFile, the change, Save and CommitTemporaryFile, and without the
 * first step Save writes the file itself. Until a save or commit succeeds, the stored file must
 * stay as it was.
 */
#include "config/accounts/UserDatabaseFile.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "Library/VUtils/system/SystemMessages.h"
#include "Library/VUtils/text/Encoding.h"
#include "config/accounts/AccountMessages.h"
#include "tests/support/FileSizeLimit.h"
#include "tests/support/TemporaryFolder.h"

using namespace std::chrono_literals;

namespace {

VUnicodeString Wide(const std::string& text) {
  return VUnicodeString(text.c_str());
}

// ASSERT_TRUE needs a function that returns nothing. If it fails, it ends this helper and not the
// test that called it.
void AddUser(UserDatabaseFile& database, const std::string& name) {
  VReportMessageParams error;
  UserDatabaseUser user;
  user.SetName(Wide(name), error);
  user.SetFullName(L"Full", error);
  user.SetPasswordHash(L"hash");
  ASSERT_TRUE(database.AddUser(user, error)) << error.GetText();
}

class UserDatabaseFileTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { CarryMessages({kAccountMessages, kSystemMessages}); }

  // Identifiers count up from S-1.
  UserDatabaseFile OpenDatabase() {
    UserDatabaseSink sink;
    // The count is kept inside the lambda, so each opened database begins again at S-1.
    sink.newSecurityIdentifier = [last = 0]() mutable {
      return VSecurityIdentifier(Wide("S-" + std::to_string(++last)));
    };
    UserDatabaseFile database(sink);
    database.SetPath(Wide(path_));
    return database;
  }

  const TemporaryFolder folder_;
  const std::string path_ = folder_ / "userdb";
  VReportMessageParams error_;
};

TEST_F(UserDatabaseFileTest, WritesTheStoredFormat) {
  UserDatabaseFile database = OpenDatabase();
  // The users get S-1 to S-4 in this order and the group gets S-5, which appears below in the line
  // of its member a. The places in the file follow from the character codes modulo 25: d is 100
  // and gives 0, é 233 gives 8, Z 90 gives 15, a 97 gives 22 and c 99 gives 24.
  for (const char* name : {"a", "Z", "é", "d"}) AddUser(database, name);
  UserDatabaseGroup group;
  group.SetName(L"c", error_);
  group.SetDescription(L"Staff", error_);
  ASSERT_TRUE(database.AddGroup(group, error_));
  ASSERT_TRUE(database.AddGroupMember(L"c", L"a", error_));
  ASSERT_TRUE(database.Save(error_)) << error_.GetText();
  EXPECT_FALSE(database.IsModified());
  // The database must know its own write, or it would take each save for a change by someone else.
  EXPECT_FALSE(database.HasFileChanged());

  // Ordered by the sum of the name's characters modulo 25; if it is the same, the latest comes
  // first.
  EXPECT_EQ(ReadTestFile(path_),
            "\xEF\xBB\xBF:Version 3\n"
            "d:hash:S-4:u:Full::\n"
            "é:hash:S-3:u:Full::\n"
            "Z:hash:S-2:u:Full::\n"
            "a:hash:S-1:u:Full:S-5:\n"
            "c::S-5:g:Staff::\n");
  struct stat status;
  ASSERT_EQ(stat(path_.c_str(), &status), 0);
  // The file holds password hashes, so nobody but its owner may read it.
  EXPECT_EQ(status.st_mode & 0777, 0600u);

  UserDatabaseFile again = OpenDatabase();
  ASSERT_TRUE(again.Load(error_));
  EXPECT_EQ(again.GetMembers(*again.GetGroup(L"C")).size(), 1u);
  // The four users belong to the built-in group although the file names it nowhere.
  EXPECT_EQ(again.GetMembers(again.GetAllUsersGroup()).size(), 4u);
}

// All that was read: «name(text)groups», without the built-in group.
std::string Describe(const UserDatabase& database) {
  VUnicodeString text;
  for (const UserDatabaseEntity* entity : database.GetEntities()) {
    // The built-in group is among the entities even if the file was empty, so it would show in
    // each expected text.
    if (entity == &database.GetAllUsersGroup()) continue;
    text += entity->GetName();
    if (entity->IsUser()) {
      const auto& user = static_cast<const UserDatabaseUser&>(*entity);
      text += L"(" + user.GetFullName() + L")";
      // Group names follow the bracket directly: "ann()b b " is the user ann in group b, and then
      // the group b itself.
      text += database.FormatGroupNames(user, database.GetAllUsersGroup().GetSecurityIdentifier());
    }
    text += L' ';
  }
  return VWideToLocale(text);
}

TEST_F(UserDatabaseFileTest, ReadsWhatMakesSense) {
  // A line has seven fields and thus six colons: name, hash, identifier, kind, text, groups and an
  // empty one. An empty kind is read as a user, and the case of the kind and of the word Version
  // doesn't matter. 4294967299 is 2^32 + 3, which would pass for version 3 if it were cut to 32
  // bits.
  const struct {
    const char* file;
    const char* expected;  // null: the version is refused
  } cases[] = {
      {"", ""},
      {"\xEF\xBB\xBF", ""},
      {":Version 3\nann:h:S-1:u:Ann Lee::\n", "ann(Ann Lee) "},
      {"any:vERSION 2\r\n  ann:h:S-1:U:::\r\nb::S-2:G:::", "ann() b "},
      {"ann:h:S-1::::", "ann() "},
      {":Version 4\nann:h:S-1:u:::\n", nullptr},
      {":Version  3\nann:h:S-1:u:::\n", nullptr},
      {":Revision 3\nann:h:S-1:u:::\n", nullptr},
      {":Version 4294967299\nann:h:S-1:u:::\n", nullptr},
      // Another kind, too few fields, too many, no hash, no identifier, an illegal name.
      {"a:h:S-1:x:::\na:h:S-1:u::\na:h:S-1:u::::\na::S-1:u:::\na:h::u:::\na@b:h:S-1:u:::\n", ""},
      // Names that can't be given any more.
      {"a\tb:h:S-1:u:::\n..:h:S-2:u:::\n", "a\tb() ..() "},
      // The later line replaces the earlier one and its groups.
      {"Ann:h:S-1:u:One:S-3:\nb::S-3:g:::\nANN:h:S-2:u:Two::\n", "ANN(Two) b "},
      // Only groups have members; each counts once.
      {"ann:h:S-1:u::S-9,,S-1,S-3,S-3:\nb::S-3:g:::\n", "ann()b b "},
      {"all_internal_users:h:S-1:u:::\n", ""},
  };
  for (const auto& c : cases) {
    WriteTestFile(path_, c.file);
    UserDatabaseFile database = OpenDatabase();
    EXPECT_EQ(database.Load(error_), c.expected != nullptr) << c.file;
    // error_ is shared by the cases, so a successful Load has to clear what a refused version left
    // in it.
    EXPECT_EQ(error_.GetMessageId(), c.expected ? 0 : msg::UserDatabaseVersionUnsupported);
    EXPECT_EQ(Describe(database), c.expected ? c.expected : "") << c.file;
  }
}

TEST_F(UserDatabaseFileTest, NoticesEveryChangeOfTheFile) {
  UserDatabaseFile database = OpenDatabase();
  // A missing file makes Load return false, but it is no error and doesn't count as a change
  // either.
  EXPECT_FALSE(database.Load(error_));
  EXPECT_EQ(error_.GetMessageId(), 0u);
  EXPECT_FALSE(database.HasFileChanged());

  WriteTestFile(path_, "ann:old:S-1:u:::\n");
  // Both times lie in the same second and differ by one nanosecond.
  const timespec before[] = {{1000, 1}, {1000, 1}}, after[] = {{1000, 2}, {1000, 2}};
  utimensat(AT_FDCWD, path_.c_str(), before, 0);
  EXPECT_TRUE(database.HasFileChanged());
  database.Reload();
  EXPECT_FALSE(database.HasFileChanged());

  // A new hash is as long as the old one, and written within the same second.
  WriteTestFile(path_, "ann:new:S-1:u:::\n");
  utimensat(AT_FDCWD, path_.c_str(), after, 0);
  EXPECT_TRUE(database.HasFileChanged());
  database.Reload();
  EXPECT_EQ(database.GetUser(L"ann")->GetPasswordHash(), L"new");

  // This file has the size and the times of the one it replaces, so only its being another file
  // gives the change away.
  WriteTestFile(path_ + "2", "ann:mov:S-1:u:::\n");
  utimensat(AT_FDCWD, (path_ + "2").c_str(), after, 0);
  rename((path_ + "2").c_str(), path_.c_str());
  EXPECT_TRUE(database.HasFileChanged());

  // Switched off and on again, it has to be read again.
  database.Reload();
  database.SetEnabled(false);
  EXPECT_FALSE(database.HasUsers());
  EXPECT_FALSE(database.Load(error_));
  database.SetEnabled(true);
  EXPECT_TRUE(database.HasFileChanged());

  // Unlike a file that can't be understood, a deleted one leaves the database empty after Reload.
  unlink(path_.c_str());
  database.Reload();
  EXPECT_FALSE(database.HasUsers());
}

TEST_F(UserDatabaseFileTest, EditorsAtOnceLoseNoChange) {
  constexpr int kEditors = 12;
  UserDatabaseFile database = OpenDatabase();
  for (int i = 0; i < kEditors; ++i) {
    // The parent goes on to start the next editor; each child makes one edit of its own and ends
    // below.
    if (fork() != 0) continue;
    const bool isSaved = database.UseTemporaryFile(error_) &&
                         (AddUser(database, "user" + std::to_string(i)), database.Save(error_)) &&
                         database.CommitTemporaryFile(error_);
    // _exit keeps the child from going on with the test and from running the exit handlers it
    // inherited.
    _exit(isSaved ? 0 : 1);
  }
  for (int i = 0; i < kEditors; ++i) {
    int status;
    wait(&status);
    EXPECT_EQ(status, 0);
  }
  ASSERT_TRUE(database.Load(error_));
  // Each editor must start from what the one before it committed. Had two of them begun with the
  // same contents, the later commit would drop a user and fewer than 12 would be left.
  EXPECT_EQ(database.GetMembers(database.GetAllUsersGroup()).size(), size_t{kEditors});
  EXPECT_FALSE(database.TemporaryFileExists());
}

TEST_F(UserDatabaseFileTest, EditsOnlyInTurn) {
  WriteTestFile(path_, "ann:h:S-1:u:::\n");
  {
    // The end of this block destroys both databases, and with them the temporary file that the
    // first one never committed.
    UserDatabaseFile first = OpenDatabase(), second = OpenDatabase();
    ASSERT_TRUE(first.UseTemporaryFile(error_));
    // The first database holds the temporary file, so the second gives up after its 20 ms.
    EXPECT_FALSE(second.UseTemporaryFile(error_, 20ms));
    EXPECT_EQ(VWideToLocale(error_.GetText()),
              "The User Database file '" + path_ + ".tx_temp' could not be opened for writing\n");
    EXPECT_FALSE(first.CommitTemporaryFile(error_));  // nothing was saved
  }
  EXPECT_FALSE(OpenDatabase().TemporaryFileExists());
  EXPECT_EQ(ReadTestFile(path_), "ann:h:S-1:u:::\n");

  // An edit would lose what can't be read.
  WriteTestFile(path_, ":Version 4\n");
  UserDatabaseFile database = OpenDatabase();
  EXPECT_FALSE(database.UseTemporaryFile(error_));
  EXPECT_EQ(error_.GetMessageId(), msg::UserDatabaseVersionUnsupported);
  EXPECT_FALSE(database.TemporaryFileExists());
}

TEST_F(UserDatabaseFileTest, FullDiskLeavesTheOldFile) {
  UserDatabaseFile database = OpenDatabase();
  AddUser(database, "ann");
  ASSERT_TRUE(database.Save(error_));
  const std::string before = ReadTestFile(path_);
  AddUser(database, "bob");
  {
    // Five more bytes are too few for bob's line, so the write begins and then breaks off with
    // EFBIG.
    const FileSizeLimit full(before.size() + 5);
    EXPECT_FALSE(database.Save(error_));
    EXPECT_EQ(error_.GetMessageId(), uint32_t{EFBIG});
    // The change is still waiting to be saved, as the failed attempt stored nothing.
    EXPECT_TRUE(database.IsModified());
    EXPECT_FALSE(database.TemporaryFileExists());

    ASSERT_TRUE(database.UseTemporaryFile(error_));
    // That bob can be added once more shows that UseTemporaryFile read the file again and dropped
    // the unsaved change; a name in use would be refused.
    AddUser(database, "bob");
    EXPECT_FALSE(database.Save(error_));
    EXPECT_FALSE(database.CommitTemporaryFile(error_));
  }
  EXPECT_EQ(ReadTestFile(path_), before);
  // With the limit gone, the same edit can still be finished: the failed save and commit did not
  // end it.
  EXPECT_TRUE(database.Save(error_) && database.CommitTemporaryFile(error_));
  EXPECT_NE(ReadTestFile(path_), before);
}

}  // namespace
