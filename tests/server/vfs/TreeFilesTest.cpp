/*
 * Deletes, copies and replaces whole folders through the virtual file system while rights, name
 * rules or another user stand in the way. The fixture lays out the same small tree below three
 * roots with different rights, and its helpers collect the members that went wrong in `failures`,
 * which starts anew with each call. Other users come in two forms: InterruptEach lets a change
 * happen in the same process at a chosen check of rights, and forked children change the tree once
 * they see on disk that work has begun.
 */
#include <fcntl.h>
#include <sys/wait.h>
#include <sys/xattr.h>

#include "Library/VUtils/messages/LastError.h"
#include "server/vfs/OpenFolder.h"
#include "tests/server/vfs/RootsFixture.h"

namespace fs = std::filesystem;

class TreeFilesTest : public RootsTest {
 protected:
  // The files hold the name of their root, so content that gets from one root into another shows
  // in a description of the tree. The folders are made directly on disk, not through `files`, so
  // the rights that two of the roots lack don't matter here.
  TreeFilesTest() {
    AddRoot("docs");
    AddRoot("fixed", root_right::kAll & ~(root_right::kCreateFile | root_right::kDeleteFile));
    AddRoot("closed", root_right::kAll & ~root_right::kReadFile);
    Begin(VirtualFileSystem::Protocol::Https);
    for (const char* root : {"docs", "fixed", "closed"}) {
      Fill(folder / (std::string(root) + "/d"), root);
    }
  }

  static void Fill(const std::string& path, const std::string& text) {
    fs::create_directories(path + "/sub");
    for (const char* name : {"/a", "/b.exe", "/sub/a", "/sub/c"}) WriteTestFile(path + name, text);
  }

  void Note(const VString& member, const std::string& what) {
    failures.insert(std::string(member) + " " + what);
  }

  uint32_t Delete(const char* path) {
    failures.clear();
    VString failed;
    const uint32_t id = files->DeleteTree(path, failed).GetId();
    if (id != 0) Note(failed, std::to_string(id));
    return id;
  }

  // The result alone does not show whether the copy is whole: for "/fixed/new" below it is 0
  // although four files fail. Callers have to look at `failures` as well.
  uint32_t Copy(const char* from, const char* to, VirtualFileSystem::CopyOptions options = {}) {
    failures.clear();
    options.failed = [this](const VString& member, const Status& status) {
      EXPECT_EQ(geteuid(), 0u);
      Note(member, std::to_string(status.GetId()));
    };
    options.leftOut = [this](const VString& member) { Note(member, "left out"); };
    return files->CopyTree(from, to, options).GetId();
  }

  // Runs `work` again and again, and calls `change` at the first of its checks of rights, then at
  // the second, and so on.
  void InterruptEach(const std::function<void()>& work, const std::function<void()>& change) {
    // `checks` starts equal to `at` so that the first round runs. Work with three checks runs
    // three times, with the change at the first, second and third. A change that cuts the work
    // short can end the loop early, as the count is that of the last round.
    for (int at = 1, checks = at; checks >= at; ++at) {
      SCOPED_TRACE("at check " + std::to_string(at));
      // Taking away a link leaves the folder it leads to alone, so clearing `docs` cannot harm
      // `closed`.
      for (const auto& entry : fs::directory_iterator(folder / "docs")) fs::remove_all(entry);
      Fill(folder / "docs/d", "docs");
      Fill(folder / "docs/old", "old");
      checks = 0;
      listedUser->onCheck = [&] {
        if (++checks == at) change();
      };
      work();
      listedUser->onCheck = {};
    }
  }

  std::set<std::string> failures;
};

using Lines = std::set<std::string>;

TEST_F(TreeFilesTest, RightsAndNameRulesHoldForEachMember) {
  const std::string before = Describe("fixed") + Describe("closed");
  EXPECT_EQ(Delete("/fixed/d"), EACCES);
  EXPECT_EQ(Delete("/docs"), EACCES);
  EXPECT_EQ(Delete("/"), EACCES);
  EXPECT_EQ(Copy("/closed/d", "/docs/new"), EACCES);
  EXPECT_EQ(Copy("/docs/d", "/fixed/d", {.replaces = true}), EACCES);
  EXPECT_EQ(Describe("fixed") + Describe("closed"), before);
  // Only files may not be created here, so the folders are copied and the whole counts as done,
  // while each file is reported with 13, which is EACCES. Members are named by their path below
  // the copied folder.
  EXPECT_EQ(Copy("/docs/d", "/fixed/new"), 0u);
  EXPECT_EQ(failures, (Lines{"/a 13", "/b.exe 13", "/sub/a 13", "/sub/c 13"}));

  // The rule for names keeps b.exe out of the copy, but does not keep it from being deleted with
  // its folder further down.
  session->config->FileExtensionsDenied.SetValue(ExtensionList(VStringArray{L"exe"}));
  fs::create_symlink("a", folder / "docs/d/link");
  EXPECT_EQ(Copy("/docs/d", "/docs/new"), 0u);
  EXPECT_EQ(failures, (Lines{"/b.exe 13", "/link left out"}));
  EXPECT_EQ(Delete("/docs/d"), 0u);
  EXPECT_EQ(Describe("docs"),
            "/docs/new 493\n/docs/new/a 420 docs\n/docs/new/sub 493\n/docs/new/sub/a 420 docs\n"
            "/docs/new/sub/c 420 docs\n");
}

// Another user, who may change the tree too, puts links in the place of its folders.
TEST_F(TreeFilesTest, NoLinkIsFollowedThatComesMeanwhile) {
  const std::string before = Describe("closed");
  const std::function<void()> works[] = {
      [&] { Delete("/docs/d"); },
      [&] { Copy("/docs/d", "/docs/new"); },
      [&] { Copy("/docs/d", "/docs/old", {.replaces = true}); },
  };
  for (const auto& work : works) {
    for (const std::string name : {"d", "d/sub", "new", "new/sub", "old", "old/sub"}) {
      SCOPED_TRACE(name);
      InterruptEach(work, [&] {
        const std::string path = folder / ("docs/" + name);
        // The folders of the copy don't exist at the early checks, and in a deletion `new` never
        // does. Then there is nothing to put a link in place of.
        if (!fs::exists(path)) return;
        fs::rename(path, folder / "docs/was");
        // The link leads to a folder with the same member names, so work that followed it would
        // find files to delete or to overwrite there.
        fs::create_directory_symlink(folder / "closed/d", path);
      });
      ASSERT_EQ(Describe("closed"), before);
    }
  }
}

// What another user does to the members is no failure, and none of that user's files is
// overwritten.
TEST_F(TreeFilesTest, OthersWorkInTheTreeMeanwhile) {
  InterruptEach([&] { EXPECT_EQ(Delete("/docs/d"), 0u); },
                [&] { fs::remove_all(folder / "docs/d"); });
  InterruptEach(
      [&] {
        EXPECT_EQ(Copy("/docs/d", "/docs/new"), 0u);
        EXPECT_EQ(failures, Lines());
      },
      [&] { fs::remove_all(folder / "docs/d/sub"); });

  const std::string theirs = folder / "docs/new/sub";
  InterruptEach(
      [&] {
        const bool isDone = Copy("/docs/d", "/docs/new") == 0 && failures.empty();
        // Exactly one of the two must hold: the copy is reported as whole, or the other user's
        // file is in its place. A success reported over his file fails here, and so does a problem
        // reported without one.
        EXPECT_NE(isDone, ReadTestFile(theirs + "/a") == "theirs");
      },
      [&] {
        if (fs::exists(theirs)) fs::rename(theirs, folder / "docs/was");
        fs::create_directories(theirs);
        WriteTestFile(theirs + "/a", "theirs");
      });
}

// Files that other users move out of a tree stay.
TEST_F(TreeFilesTest, OthersKeepWhatTheyMoveAway) {
  std::string saved;
  InterruptEach(
      [&] {
        saved.clear();
        EXPECT_EQ(Delete("/docs/d"), 0u);
        // `saved` describes the folder as it was when it was moved, perhaps with some files
        // deleted already. If it was gone before the move, there is no `kept` and `saved` stays
        // empty.
        EXPECT_EQ(fs::exists(folder / "docs/kept") ? Describe("docs/kept") : "", saved);
      },
      [&] {
        if (!fs::exists(folder / "docs/d/sub")) return;
        fs::rename(folder / "docs/d/sub", folder / "docs/kept");
        saved = Describe("docs/kept");
      });
}

// Another user moves the folder away while the walk is two levels below it.
TEST_F(TreeFilesTest, AllWorkEndsInAFolderThatMovesAway) {
  constexpr int kFiles = 10'000;  // enough for the other user to notice the work in time
  const std::string docs = folder / "docs", kept = docs + "/kept", deepest = "/deep/deeper";
  const auto count = [&](const std::string& path) {
    return std::distance(fs::directory_iterator(path), fs::directory_iterator());
  };
  const auto replace = [&] {
    fs::create_directory(docs + "/other");
    return Run([&](auto done) {
      files->Rename("/docs/other", "/docs/d", rename_flag::kOverwrite, std::move(done));
    });
  };
  // Deleting the whole folder succeeds although a part of it has moved away. Deleting "deep",
  // which itself lies in the moved part, is refused, and the copy has to say that it is
  // incomplete.
  const struct {
    const char* name;
    std::function<uint32_t()> work;
    uint32_t result;
    bool isNew;  // whether the other user moves a part of the copy instead of the old tree
    int atEnd;   // how many files there would be if the work went on
    Lines left;
  } kCases[] = {
      {"deletion", [&] { return Delete("/docs/d"); }, 0, false, 0, {"kept"}},
      {"deletion of a part",
       [&] { return Delete("/docs/d/sub/deep"); },
       EACCES,
       false,
       0,
       {"d", "kept"}},
      {"copy",
       [&] { return Copy("/docs/d", "/docs/new"); },
       msg::MovedWhileCopied,
       true,
       kFiles,
       {"d", "kept", "new"}},
      {"replacement", replace, 0, false, 0, {"d", "kept"}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    for (const auto& entry : fs::directory_iterator(docs)) fs::remove_all(entry);
    fs::create_directories(docs + "/d/sub" + deepest);
    for (int i = 0; i < kFiles; ++i) {
      WriteTestFile(docs + "/d/sub" + deepest + "/" + std::to_string(i), "");
    }
    // A replacement renames the old folder before it deletes it.
    const std::string old = "/proc/self/fd/" + std::to_string(open((docs + "/d").c_str(), O_PATH));
    // The path through the descriptor leads to the old folder whatever its name is by then, and
    // the child inherits the descriptor with the fork.
    const std::string tree = (test.isNew ? docs + "/new" : old) + "/sub";
    std::error_code missing;
    // Taken before the fork, so that the child cannot miss the beginning. For a copy the folder is
    // still missing and the call gives the smallest time there is, so the child's wait ends when
    // the folder appears.
    const auto before = fs::last_write_time(tree + deepest, missing);
    const pid_t other = fork();
    if (other == 0) {
      while (fs::last_write_time(tree + deepest, missing) == before) continue;
      fs::rename(tree, kept);
      WriteTestFile(folder / "left", std::to_string(count(kept + deepest)));
      _exit(0);
    }
    EXPECT_EQ(test.work(), test.result);
    waitpid(other, nullptr, 0);
    Lines left;
    for (const auto& entry : fs::directory_iterator(docs)) left.insert(entry.path().filename());
    EXPECT_EQ(left, test.left);
    const auto files = count(kept + deepest);
    EXPECT_NE(files, test.atEnd);
    // If the child counted 9,000 files right after its move, a deletion may leave 8,999 but not
    // 8,998.
    EXPECT_LE(std::abs(files - std::stoi(ReadTestFile(folder / "left"))),
              1);  // one file was being worked on
  }
}

TEST_F(TreeFilesTest, AFolderThatIsRemovedMeanwhileIsEmpty) {
  const std::string path = folder / "docs/removed";
  fs::create_directory(path);
  OpenFolder opened(open(path.c_str(), O_RDONLY));
  fs::remove(path);
  // A null pointer alone could also mean an error, so the last error has to be 0 as well.
  EXPECT_EQ(opened.Next(), nullptr);
  EXPECT_EQ(VGetLastError(), 0);
}

// In a folder with a default access list, copied folders are shared, too, unless they were private.
TEST_F(TreeFilesTest, CopiedFoldersTakeOnTheAccessListOfTheirPlace) {
  constexpr uint16_t kUser = 1, kGroup = 4, kOther = 32;
  constexpr uint32_t kNoId = ~0U;
  const struct {
    uint32_t version = 2;
    struct {
      uint16_t tag, permissions;
      uint32_t id;
    } entries[3] = {{kUser, 7, kNoId}, {kGroup, 7, kNoId}, {kOther, 0, kNoId}};
  } list;
  const std::string docs = folder / "docs";
  // The list counts for what is made in `docs` from now on. The source folder was there before and
  // has not taken it on, so the modes set below are those the copy starts from.
  ASSERT_EQ(setxattr(docs.c_str(), "system.posix_acl_default", &list, sizeof list, 0), 0);
  fs::create_directory(docs + "/d/private");
  fs::permissions(docs + "/d/private", fs::perms(0700));
  fs::create_directory(docs + "/d/drop");
  fs::permissions(docs + "/d/drop", fs::perms(0710));
  EXPECT_EQ(Copy("/docs/d", "/docs/new"), 0u);
  // The list gives the group everything and others nothing. 0700 stays private, and 0710 becomes
  // 0730: the group may now write, but still not read, as in the source.
  for (const auto& [name, mode] :
       {std::pair("/new", 0770), {"/new/sub", 0770}, {"/new/private", 0700}, {"/new/drop", 0730}}) {
    EXPECT_EQ(fs::status(docs + name).permissions(), fs::perms(mode)) << name;
  }
}

// Another user may rename the folder to save it.
TEST_F(TreeFilesTest, ADeletionEndsWhenItsFolderGetsAnotherName) {
  const std::string docs = folder / "docs";
  for (int i = 0; i < 10'000; ++i) WriteTestFile(docs + "/d/sub/" + std::to_string(i), "");
  // Has to be read before the fork, or the child might take a time from the middle of the deletion
  // for the one before it.
  const auto before = fs::last_write_time(docs + "/d/sub");
  const pid_t other = fork();
  if (other == 0) {
    while (fs::last_write_time(docs + "/d/sub") == before) continue;
    fs::rename(docs + "/d", docs + "/kept");
    _exit(0);
  }
  (void)Delete("/docs/d");
  waitpid(other, nullptr, 0);
  EXPECT_FALSE(fs::is_empty(docs + "/kept/sub"));
}

TEST_F(TreeFilesTest, ACopyIsNotWholeWhenItsSourceMovesMeanwhile) {
  const std::string docs = folder / "docs";
  for (int i = 0; i < 3000; ++i) WriteTestFile(docs + "/d/sub/" + std::to_string(i), "");
  const pid_t other = fork();
  if (other == 0) {
    while (!fs::exists(docs + "/new/sub")) continue;
    fs::rename(docs + "/d/sub", docs + "/kept");
    _exit(0);
  }
  // A source folder that is removed meanwhile leaves the result at 0 in an earlier test. One that
  // is moved must not, since its files still exist and are lacking in the copy.
  EXPECT_EQ(Copy("/docs/d", "/docs/new"), msg::MovedWhileCopied);
  waitpid(other, nullptr, 0);
}

TEST_F(TreeFilesTest, ACopyNeitherHoldsItselfNorDestroysItsSource) {
  // The target lies in the source, so the walk comes upon the copy itself. The listing shows no
  // "copy" within the copy's own "sub".
  EXPECT_EQ(Copy("/docs/d", "/docs/d/sub/copy"), 0u);
  EXPECT_EQ(Describe("docs/d/sub/copy"),
            "/docs/d/sub/copy/a 420 docs\n/docs/d/sub/copy/b.exe 420 docs\n"
            "/docs/d/sub/copy/sub 493\n/docs/d/sub/copy/sub/a 420 docs\n"
            "/docs/d/sub/copy/sub/c 420 docs\n");
  const std::string before = Describe("docs/d/sub");
  // Replacing the target would delete the source inside it, so this has to be refused before
  // anything is changed.
  EXPECT_EQ(Copy("/docs/d/sub", "/docs/d", {.replaces = true}), EACCES);
  EXPECT_EQ(Describe("docs/d/sub"), before);
}
