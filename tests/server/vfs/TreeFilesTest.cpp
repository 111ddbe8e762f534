#include "tests/server/vfs/RootsFixture.h"

namespace fs = std::filesystem;

// The short way for many files of one folder asks of each file what the usual one does.
class TreeFilesTest : public RootsTest {
 protected:
  TreeFilesTest() {
    AddRoot("docs");
    AddRoot("other");
    AddRoot("fixed", root_right::kAll & ~(root_right::kCreateFile | root_right::kDeleteFile));
    AddRoot("closed", root_right::kAll & ~root_right::kReadFile);
    Begin(VirtualFileSystem::Protocol::Https);
    for (const std::string root : {"docs", "fixed", "closed"}) {
      fs::create_directory(folder / (root + "/d"));
      for (const std::string name : {"a", "b.exe", "c"}) {
        WriteTestFile(folder / (root + "/d/" + name), name);
      }
    }
    fs::create_directory(folder / "other/d");
  }

  static std::vector<DirectoryEntry> List() {
    std::vector<DirectoryEntry> entries;
    for (const char* name : {"a", "b.exe", "c"}) {
      entries.push_back({name, SSH2::SftpAttrib(6)});
      entries.back().attributes.SetPermissions(S_IFREG | 0640);
    }
    return entries;
  }

  // The errors of those that it dealt with.
  std::string Copy(const char* from, const char* to) {
    std::string errors;
    const size_t count =
        files->CopyFiles(from, to, List(), [&](const DirectoryEntry&, const Status& status) {
          EXPECT_EQ(geteuid(), 0u);
          errors += std::to_string(status.GetId()) + " ";
        });
    EXPECT_EQ(count, static_cast<size_t>(std::ranges::count(errors, ' ')));
    return errors;
  }
};

TEST_F(TreeFilesTest, RightsAndNamesCountForEach) {
  EXPECT_EQ(files->DeleteFiles("/fixed/d", List()), 0u);
  EXPECT_EQ(files->DeleteFiles("/", List()), 0u);
  EXPECT_EQ(Copy("/docs/d", "/fixed/d"), "");  // what exists may be replaced there
  EXPECT_EQ(Copy("/closed/d", "/other/d"), "");
  EXPECT_EQ(Describe("other"), "/other/d 493\n");

  session->config->FileExtensionsDenied.SetValue(ExtensionList(VStringArray{L"exe"}));
  EXPECT_EQ(Copy("/docs/d", "/other/d"), "0 13 0 ");
  EXPECT_EQ(Describe("other"), "/other/d 493\n/other/d/a 416 a\n/other/d/c 416 c\n");
  EXPECT_EQ(files->DeleteFiles("/docs/d", List()), 3u);
  EXPECT_TRUE(fs::is_empty(folder / "docs/d"));
}

TEST_F(TreeFilesTest, NoLinkIsFollowedThatComesMeanwhile) {
  fs::remove(folder / "docs/d/c");
  fs::create_symlink(folder / "closed/d/c", folder / "docs/d/c");
  EXPECT_EQ(Copy("/docs/d", "/other/d"), "0 0 ");

  const std::string before = Describe("closed");
  const auto swapFor = [&](const char* name) {
    listedUser->onCheck = [this, name] {
      listedUser->onCheck = {};
      fs::rename(folder / name, folder / "docs/was");
      fs::create_directory_symlink(folder / "closed/d", folder / name);
    };
  };
  const auto putBack = [&](const char* name) {
    fs::remove(folder / name);
    fs::rename(folder / "docs/was", folder / name);
  };
  fs::create_directory(folder / "other/new");
  swapFor("docs/d");
  EXPECT_EQ(Copy("/docs/d", "/other/new"), "");
  putBack("docs/d");
  swapFor("other/new");
  EXPECT_EQ(Copy("/docs/d", "/other/new"), "");
  putBack("other/new");
  swapFor("docs/d");
  EXPECT_EQ(files->DeleteFiles("/docs/d", List()), 3u);  // of the folder that was checked
  EXPECT_TRUE(fs::is_empty(folder / "docs/was"));
  EXPECT_EQ(Describe("closed"), before);
}
