#include <fcntl.h>

#include <atomic>
#include <set>
#include <thread>

#include "tests/server/users/KeyFolderFixture.h"
#include "tests/support/ChildProcess.h"

namespace {

using PublicKeyFolderTest = KeyFolderTest;

TEST_F(PublicKeyFolderTest, ReadsKeyFilesOfEveryForm) {
  WriteKeyFile("a.PUB", InStandardForm(kBobsKey, L"Comment", L"standard"));
  WriteKeyFile("b.pub", kBobsKey + std::string(" one line\n"));
  WriteKeyFile("Authorized_Keys", std::string("# keys\n") + kBobsKey + " first\nssh-rsa AAAA\n" +
                                      "command=\"x\" " + kOtherKey + " second\n");
  for (const char* name : {".hidden.pub", "LoginAttempts.txt", "authorized_keys2", "notes.txt"}) {
    WriteKeyFile(name, kBobsKey + std::string(" passed over"));
  }
  ASSERT_EQ(mkfifo((folder_ + "/pipe.pub").c_str(), 0600), 0);
  GiveToBob(folder_ + "/pipe.pub");
  WriteKeyFile("damaged.pub", "damaged");

  std::set<std::string> read;
  PublicKeyFolder folder(Wide(folder_), *session_);
  for (std::unique_ptr<SSH2::PublicKey> key; folder.Next(key);) {
    VUnicodeString comment = L"not read";
    if (key) key->GetAttribute(L"Comment", comment);
    EXPECT_EQ(folder.GetLastError() == 0, key != nullptr);
    read.insert(VWideToLocale(folder.GetCurrentName() + L": " + comment));
  }
  EXPECT_EQ(read,
            (std::set<std::string>{"a.PUB: standard", "b.pub: one line", "Authorized_Keys: first",
                                   "Authorized_Keys: second", "damaged.pub: not read"}));
}

// Opening a pipe blocks until its other end is opened, and would block the log-in.
TEST_F(PublicKeyFolderTest, IsNotHeldUpByFilesThatChange) {
  WriteKeyFile("k.pub", kBobsKey);
  ASSERT_EQ(mkfifo((folder_ + "/pipe").c_str(), 0600), 0);
  GiveToBob(folder_ + "/pipe");
  // The thread must not allocate during the fork: the child would inherit the sanitizers' allocator
  // locked.
  const std::string key = folder_ + "/k.pub", pipe = folder_ + "/pipe";
  std::atomic<bool> isRunning = false, isDone = false;
  std::thread bob([&] {
    isRunning = true;
    while (!isDone) renameat2(AT_FDCWD, key.c_str(), AT_FDCWD, pipe.c_str(), RENAME_EXCHANGE);
  });
  while (!isRunning) std::this_thread::yield();
  const int status = RunInChild([&] {
    for (int i = 0; i < 2000; ++i) PublicKeyFolderHasKeys(*session_, Wide(folder_));
    return true;
  });
  isDone = true;
  bob.join();
  EXPECT_EQ(status, 0);
}

// A link leads to another link, and this to the keys. If the group can write to a folder on the
// way, another user could have put a link or the keys there.
TEST_F(PublicKeyFolderTest, FollowsLinksThroughSafeFoldersOnly) {
  const std::string ssh = home_ + "/.ssh", shared = root_ / "shared";
  for (const std::string& path : {ssh, shared}) {
    std::filesystem::create_directory(path);
    GiveToBob(path);
  }
  WriteTestFile(shared + "/keys", kBobsKey);
  GiveToBob(shared + "/keys");
  config_->AllowAutomaticPublicKeySaving.SetValue(true);
  std::filesystem::create_symlink("../../.ssh/authorized_keys", folder_ + "/authorized_keys");
  std::filesystem::create_symlink(shared + "/keys", ssh + "/authorized_keys");
  EXPECT_EQ(Search(), msg::PublicKeyFound);
  for (const std::string& path : {ssh, shared}) {
    SCOPED_TRACE(path);
    chmod(path.c_str(), 0775);
    EXPECT_EQ(Search(), msg::NoPublicKeyMatches);  // the offered key isn't saved, either
    EXPECT_TRUE(HasLogged("The public keys in the path '" + folder_ +
                          "' cannot be used for authentication because the folder '" + path +
                          "' is writable to group or other"));
    chmod(path.c_str(), 0755);
  }
  // A link in the place of a folder must belong to the user or root.
  const std::string above = home_ + "/.tervox";
  std::filesystem::rename(above, root_ / "above");
  std::filesystem::create_directory_symlink(root_ / "above", above);
  WriteKeyFile("k.pub", kBobsKey);
  EXPECT_EQ(Search(), msg::PublicKeyFound);
  // Now another user could replace the folder to which the link leads.
  chmod(root_.GetPath().c_str(), 0775);
  EXPECT_EQ(Search(), msg::NoPublicKeyMatches);
  chmod(root_.GetPath().c_str(), 0755);
  ASSERT_EQ(lchown(above.c_str(), user_->uid + 1, 0), 0);
  EXPECT_EQ(Search(), msg::NoPublicKeyMatches);
}

TEST_F(PublicKeyFolderTest, AddsAndRemovesKeys) {
  std::filesystem::remove_all(home_ + "/.tervox");
  const auto key = MakeKey(kBobsKey), other = MakeKey(kOtherKey);
  const std::string name = kBobsFile, path = folder_ + "/" + name;
  PublicKeyFolderEditor editor(Wide(folder_), *session_);
  const auto run = [&](bool (PublicKeyFolderEditor::*operation)(const SSH2::PublicKey&),
                       const SSH2::PublicKey& key) {
    const Impersonator identity(*user_);
    umask(002);  // as many users have it
    (editor.*operation)(key);
    EXPECT_EQ(umask(022), mode_t{002});
    return std::string(VWideToLocale(editor.GetClientMessage().GetTextTrimmed()));
  };
  constexpr auto kAdd = &PublicKeyFolderEditor::AddKey, kRemove = &PublicKeyFolderEditor::RemoveKey;

  EXPECT_EQ(run(kRemove, *key),
            "Could not open or create the public key folder: No such file or directory");
  key->SetAttribute(L"Comment", L"of bob");
  EXPECT_EQ(run(kAdd, *key), "Success");
  struct stat status;
  ASSERT_EQ(stat(path.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  ASSERT_EQ(stat((home_ + "/.tervox").c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0700u);
  EXPECT_NE(ReadTestFile(path).find("\nComment: \"of bob\"\n"), std::string::npos);
  EXPECT_EQ(Search(), msg::PublicKeyFound);
  EXPECT_EQ(run(kAdd, *key), "Public key already exists under the filename '" + name + "'");

  WriteKeyFile("authorized_keys", kOtherKey);
  EXPECT_EQ(run(kAdd, *other), "Public key already exists under the filename 'authorized_keys'");
  const std::string refusal = "Operation unsupported.  Cannot delete public-keys of this type.";
  EXPECT_EQ(run(kRemove, *other), refusal);
  EXPECT_EQ(VWideToLocale(editor.GetLogMessage().GetTextTrimmed()),
            "Could not remove the public key file '" + folder_ + "/authorized_keys': " + refusal);

  EXPECT_EQ(run(kRemove, *key), "Success");
  EXPECT_FALSE(std::filesystem::exists(path));
  EXPECT_EQ(run(kRemove, *key), "Public key not found");

  // A damaged file isn't replaced.
  WriteKeyFile(name, "damaged");
  EXPECT_EQ(run(kAdd, *key), "Public key filename already exists: '" + name + "'");
  std::filesystem::remove_all(folder_);
  WriteTestFile(folder_, "");
  EXPECT_EQ(run(kAdd, *key), "Could not open or create the public key folder: File exists");
}

// All internal users share one Unix account, so only the path to their keys tells them apart.
class InternalUsersKeysTest : public KeyFolderTest {
 protected:
  class InternalUser final : public NumberedUser {
   public:
    bool IsInternalUser() const override { return true; }
  };

  InternalUsersKeysTest() {
    config_->UserDatabaseHomeDirectory.SetValue(Wide(root_ / "$USER"));
    const auto carol = MakeObject<InternalUser>();
    carol->name = L"carol";
    carol->home = Wide(carolsHome_);
    session_->user = carol;
    WriteKeyFile(kBobsFile, bobsKey_);
  }
  void GiveToAccount(const std::string& path) const {
    EXPECT_EQ(lchown(path.c_str(), user_->uid, user_->uid), 0);
  }
  bool Edit(bool (PublicKeyFolderEditor::*operation)(const SSH2::PublicKey&), const char* key) {
    const Impersonator identity(*session_->user);
    PublicKeyFolderEditor editor(Wide(carolsHome_ + "/.tervox/publickey"), *session_);
    return (editor.*operation)(*MakeKey(key));
  }

  const std::string carolsHome_ = root_ / "carol";
  const std::string bobsKey_ = InStandardForm(kBobsKey, L"Comment", L"of bob");
};

TEST_F(InternalUsersKeysTest, LieBehindNoLink) {
  const struct {
    std::string link, target;
    bool isFolder;
  } cases[] = {
      {"/.tervox", "../bob/.tervox", true},
      {"/.tervox/publickey", "../../bob/.tervox/publickey", true},
      {"/.tervox/publickey", "../../bob/new", true},
      {"/.tervox/publickey/" + std::string(kBobsFile), folder_ + "/" + kBobsFile, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.target);
    std::filesystem::remove_all(carolsHome_);
    const std::string link = carolsHome_ + c.link;
    std::filesystem::create_directories(std::filesystem::path(link).parent_path());
    std::filesystem::create_symlink(c.target, link);
    for (const auto& entry : std::filesystem::recursive_directory_iterator(carolsHome_)) {
      GiveToAccount(entry.path());
    }
    Search();
    EXPECT_FALSE(Edit(&PublicKeyFolderEditor::RemoveKey, kBobsKey));
    EXPECT_FALSE(Edit(&PublicKeyFolderEditor::AddKey, kBobsKey));
    EXPECT_EQ(Edit(&PublicKeyFolderEditor::AddKey, kOtherKey), !c.isFolder);
    EXPECT_EQ(ReadTestFile(folder_ + "/" + kBobsFile), bobsKey_);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder_), {}), 1);
    EXPECT_FALSE(std::filesystem::exists(home_ + "/new"));
  }
}

TEST_F(InternalUsersKeysTest, MayLieInOneFolderForAll) {
  config_->UserDatabaseHomeDirectory.SetValue(L"");
  std::filesystem::create_directories(carolsHome_ + "/.tervox/publickey");
  WriteTestFile(carolsHome_ + "/.tervox/publickey/" + kBobsFile, bobsKey_);
  GiveToAccount(carolsHome_ + "/.tervox/publickey/" + kBobsFile);
  EXPECT_EQ(Search(), msg::PublicKeyFound);
}

TEST_F(InternalUsersKeysTest, AreNotWrittenThroughALinkThatComesMeanwhile) {
  std::filesystem::create_directory(carolsHome_);
  GiveToAccount(carolsHome_);
  ASSERT_TRUE(Edit(&PublicKeyFolderEditor::AddKey, kOtherKey));
  EXPECT_EQ(Search(kOtherKey), msg::PublicKeyFound);
  EXPECT_TRUE(Edit(&PublicKeyFolderEditor::RemoveKey, kOtherKey));

  const std::string folder = carolsHome_ + "/.tervox/publickey", file = folder + "/two.pub";
  WriteTestFile(file, bobsKey_ + bobsKey_);
  GiveToAccount(file);
  EXPECT_TRUE(Edit(&PublicKeyFolderEditor::RemoveKey, kBobsKey));
  EXPECT_TRUE(std::filesystem::is_empty(folder));

  const std::string link = folder + "/link", target = folder_ + "/" + kBobsFile;
  const std::string both = bobsKey_ + InStandardForm(kOtherKey, L"Comment", L"other");
  std::atomic<bool> isRunning = false, isDone = false;
  std::thread carol([&] {
    isRunning = true;
    while (!isDone) renameat2(AT_FDCWD, file.c_str(), AT_FDCWD, link.c_str(), RENAME_EXCHANGE);
  });
  while (!isRunning) std::this_thread::yield();
  int removals = 0;
  for (int i = 0; i < 500; ++i) {
    std::filesystem::remove(file);
    std::filesystem::remove(link);
    WriteTestFile(folder + "/new", both);
    GiveToAccount(folder + "/new");
    std::filesystem::create_symlink(target, link);
    std::filesystem::rename(folder + "/new", file);
    removals += Edit(&PublicKeyFolderEditor::RemoveKey, kBobsKey);
    EXPECT_EQ(ReadTestFile(target), bobsKey_);
    if (HasFailure()) break;
  }
  isDone = true;
  carol.join();
  EXPECT_GT(removals, 0);
}

TEST_F(PublicKeyFolderTest, ExpandsPathsForTheUser) {
  const struct {
    const wchar_t *path, *name, *home, *expected;
  } cases[] = {
      {L"/keys/$user/$Home", L"ann", L"/home/ann", L"/keys/ann//home/ann"},
      {L"$USER/$USER$HOME$HOME", L"ann", L"/h", L"ann/$USER/h$HOME"},
      {L"$HOME/.tervox/publickey", L"ann", L"", L"/.tervox/publickey"},
      {L"/srv/$USER/$HOME", L"$HOME", L"/h", L"/srv/$HOME//h"},
  };
  for (const auto& c : cases) EXPECT_EQ(ExpandUserPath(c.path, c.name, c.home), c.expected);

  VUnicodeString name = L"$HOME of $USER", directory = L"$HOME/$USER";
  ExpandVirtualRootPaths(*user_, name, directory);
  EXPECT_EQ(name, L"$HOME of bob");
  EXPECT_EQ(directory, Wide(home_ + "/bob"));
}

}  // namespace
