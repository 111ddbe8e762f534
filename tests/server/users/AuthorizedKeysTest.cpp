/*
 * Checks which stored public keys let a user in: who may own and write the files and folders,
 * which usages a key names, which file is read first, what the common folder adds, and when an
 * offered key may be saved. Each test arranges files and configuration, calls Search and compares
 * the message code it returns; `found_` then holds the attributes of the key. Some tests give
 * files to other accounts with chown, so they must run as root.
 */
#include "tests/server/users/KeyFolderFixture.h"
#include "tests/support/TestAccount.h"

namespace {

using Checking = PublickeyPathPermissionChecking;
using AuthorizedKeysTest = KeyFolderTest;

TEST_F(AuthorizedKeysTest, TrustsOnlyWhatNobodyElseCanChange) {
  constexpr uid_t kBob = 54321, kEve = 54322;
  // Strict accepts a home that its group can write to, but not such a folder below it. VeryStrict
  // also checks the home and the folder above, here "/..". None skips the folders, yet the key
  // file itself must still belong to the user or root and be writable to its owner alone: 0644
  // passes, 0664 doesn't.
  const struct {
    Checking checking;
    std::string path;  // from the home on
    uid_t owner;
    mode_t mode;
    bool isTrusted;
  } cases[] = {
      {Checking::Strict, "", kBob, 0775, true},
      {Checking::Strict, "/.tervox", kBob, 0775, false},
      {Checking::Strict, "/.tervox", kEve, 0755, false},
      {Checking::Strict, "/.tervox/publickey", kBob, 0757, false},
      {Checking::Strict, "/.tervox/publickey", 0, 0755, true},
      {Checking::VeryStrict, "", kBob, 0755, true},
      {Checking::VeryStrict, "", kBob, 0775, false},
      {Checking::VeryStrict, "/..", kEve, 0755, false},
      {Checking::None, "/.tervox/publickey", kEve, 0777, true},
      {Checking::None, "/.tervox/publickey/k.pub", kBob, 0644, true},
      {Checking::None, "/.tervox/publickey/k.pub", 0, 0644, true},
      {Checking::None, "/.tervox/publickey/k.pub", kBob, 0664, false},
      {Checking::None, "/.tervox/publickey/k.pub", kEve, 0644, false},
  };
  WriteKeyFile("k.pub", kBobsKey);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.path + " " + std::to_string(c.owner) + " " + std::to_string(c.mode));
    const std::string path = home_ + c.path;
    // Each case changes one path and puts it back afterwards, so that the next one starts from a
    // tree that passes.
    struct stat before;
    ASSERT_EQ(stat(path.c_str(), &before), 0);
    ASSERT_EQ(chown(path.c_str(), c.owner, c.owner) | chmod(path.c_str(), c.mode), 0);
    config_->PublickeyPathPermissionChecking.SetValue(c.checking);
    EXPECT_EQ(Search(), c.isTrusted ? msg::PublicKeyFound : msg::NoPublicKeyMatches);
    // The mask keeps the permission bits of st_mode and drops the file type. Both calls return 0
    // on success, so the combined result is 0 only if neither failed.
    ASSERT_EQ(chown(path.c_str(), before.st_uid, before.st_gid) |
                  chmod(path.c_str(), before.st_mode & 07777),
              0);
  }
  EXPECT_TRUE(HasLogged("The public keys in the path '" + folder_ +
                        "' cannot be used for authentication because the folder '" + home_ +
                        "/.tervox' is writable to group or other"));
  EXPECT_TRUE(HasLogged("00007: The public key 'k.pub' in the path '" + folder_ +
                        "' cannot be used for authentication because it is writable to group or "
                        "other"));
  const std::string stranger = " belongs to neither the user nor root";
  EXPECT_TRUE(HasLogged("The public keys in the path '" + folder_ +
                        "' cannot be used for authentication because the folder '" + home_ +
                        "/.tervox'" + stranger));
  EXPECT_TRUE(HasLogged("00007: The public key 'k.pub' in the path '" + folder_ +
                        "' cannot be used for authentication because it" + stranger));
}

TEST_F(AuthorizedKeysTest, TakesKeysForTheirUsages) {
  const std::string common = root_ / "common";
  std::filesystem::create_directory(common);
  WriteTestFile(common + "/k.pub", kBobsKey);
  config_->CommonPublicKeyFolder.SetValue(Wide(common));
  // Blanks and empty items in the list do no harm. An empty list allows no usage, whereas a null
  // one sets no limit.
  const std::pair<const wchar_t*, uint32_t> cases[] = {
      {nullptr, msg::PublicKeyFound},
      {L"sftp, Authentication ,,", msg::PublicKeyFound},
      {L"sftp", msg::PublicKeyNotForUsage},  // though the common folder allows the key
      {L"", msg::PublicKeyNotForUsage},
  };
  for (const auto& [usages, expected] : cases) {
    WriteKeyFile("k.pub", InStandardForm(kBobsKey, L"x-key-usage", usages));
    EXPECT_EQ(Search(), expected);
  }
}

TEST_F(AuthorizedKeysTest, TakesNoCertificateForItsKey) {
  WriteTestFile(root_ / "k.pub", kBobsKey);
  // The certificate contains the same public key but ties it to one command. Taking the bare key
  // from it would lose that limit.
  ASSERT_TRUE(RunCommand("cd " + root_.GetPath() + " && ssh-keygen -qN '' -f ca && " +
                         "ssh-keygen -qs ca -I bob -O force-command=date k.pub"));
  WriteKeyFile("k.pub", ReadTestFile(root_ / "k-cert.pub"));
  EXPECT_EQ(Search(), msg::NoPublicKeyMatches);
}

TEST_F(AuthorizedKeysTest, ReadsTheFileNamedAfterTheKeyFirst) {
  // All the files hold the same key, so only the comment tells which of them was used.
  for (const char* other : {"a.pub", "authorized_keys", "y.pub", "z.pub"}) {
    WriteKeyFile(other, kBobsKey + std::string(" other"));
  }
  WriteKeyFile(kBobsFile, kBobsKey + std::string(" named"));
  VUnicodeString comment;
  EXPECT_EQ(Search(), msg::PublicKeyFound);
  EXPECT_TRUE(found_->GetAttribute(L"Comment", comment));
  EXPECT_EQ(comment, L"named");

  // A damaged file under the key's name doesn't end the search; the other files are still read.
  WriteKeyFile(kBobsFile, "damaged");
  EXPECT_EQ(Search(), msg::PublicKeyFound);
  EXPECT_TRUE(found_->GetAttribute(L"Comment", comment));
  EXPECT_EQ(comment, L"other");
}

// The user's folder is read as the user, the common one as the daemon.
TEST_F(AuthorizedKeysTest, SearchesTheCommonFolderForEverybody) {
  const std::string common = root_ / "common";
  std::filesystem::create_directory(common);
  // Shuts out every account but the owner and root, so the user couldn't read the keys here.
  chmod(common.c_str(), 0700);
  config_->CommonPublicKeyFolder.SetValue(Wide(common));
  EXPECT_FALSE(CommonPublicKeyFolderHasKeys(*session_));
  WriteTestFile(common + "/k.pub", "command=\"uptime\" " + std::string(kBobsKey));
  EXPECT_TRUE(CommonPublicKeyFolderHasKeys(*session_));
  EXPECT_EQ(Search(), msg::PublicKeyFound);
  VUnicodeString command;
  EXPECT_TRUE(found_->GetAttribute(L"X-Command", command));
  EXPECT_EQ(command, L"uptime");
  EXPECT_EQ(Search(kOtherKey), msg::NoPublicKeyMatches);

  // The common keys may belong to any account, if only that account can write to them.
  constexpr uid_t kKeeper = 54322;
  for (const std::string& path : {common, common + "/k.pub"}) {
    ASSERT_EQ(chown(path.c_str(), kKeeper, kKeeper), 0);
  }
  EXPECT_EQ(Search(), msg::PublicKeyFound);
  EXPECT_TRUE(CommonPublicKeyFolderHasKeys(*session_));
  // The key file is unchanged; write access for the folder's group is enough to rule out its keys.
  chmod(common.c_str(), 0770);
  EXPECT_EQ(Search(), msg::NoPublicKeyMatches);
  chmod(common.c_str(), 0700);
  ASSERT_EQ(chown(common.c_str(), 0, 0), 0);

  // The same folder now serves as the user's own. It is read with the user's rights, which don't
  // suffice for a folder of root with mode 0700, so no key is found.
  config_->CommonPublicKeyFolder.SetValue(L"");
  config_->PublicKeyFolder.SetValue(Wide(common));
  EXPECT_EQ(Search(), msg::NoPublicKeyMatches);
  EXPECT_FALSE(PublicKeyFolderHasKeys(*session_, Wide(common)));
}

TEST_F(AuthorizedKeysTest, AUserWithoutKeysMaySaveTheOfferedOne) {
  // Looks at the key of the latest Search, so it must be called before the next one.
  const auto isMarked = [&] {
    VUnicodeString mark;
    return found_->GetAttribute(kAutosaveAttribute, mark) && mark == L"YES";
  };
  EXPECT_EQ(Search(), msg::NoPublicKeyMatches);
  EXPECT_FALSE(isMarked());

  config_->AllowAutomaticPublicKeySaving.SetValue(true);
  EXPECT_EQ(Search(), msg::PublicKeyToBeSaved);
  EXPECT_TRUE(isMarked());
  const std::string elsewhere = "from=\"192.0.2.99\" " + std::string(kOtherKey);
  // An offered key may be saved only while the user has none. A damaged line, another key and a
  // key limited to another address each rule it out.
  for (const std::string& file : {std::string("damaged"), std::string(kOtherKey), elsewhere}) {
    WriteKeyFile("authorized_keys", file);
    EXPECT_EQ(Search(), msg::NoPublicKeyMatches) << file;
    EXPECT_FALSE(isMarked());
  }
  // A missing folder counts as having no keys, like the empty one at the start.
  std::filesystem::remove_all(folder_);
  EXPECT_EQ(Search(), msg::PublicKeyToBeSaved);

  // If the process can't switch to the user, it doesn't look for keys.
  user_->uid = -1;
  EXPECT_EQ(Search(), msg::ImpersonationFailed);
}

}  // namespace
