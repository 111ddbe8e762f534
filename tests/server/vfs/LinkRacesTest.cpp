/*
 * Swaps a folder for a symbolic link in the middle of file operations and checks that the
 * read-only root behind the link stays as it was. TryEveryOperation repeats each operation in its
 * table with the swap one access check later each time, until the operation ends before the swap
 * is due. The swap runs in the listed user's onCheck callback, so it falls exactly between a check
 * and the work that follows. One test repeats all this in a child process in which openat2 fails
 * with ENOSYS.
 */
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>

#include "tests/server/vfs/RootsFixture.h"

namespace fs = std::filesystem;

// Another connection changes a name between the checks of a path and the work on it.
class LinkRacesTest : public RootsTest {
 protected:
  LinkRacesTest() {
    AddRoot("rw");
    AddRoot("ro", root_right::kReadAttributes);
    Begin(VirtualFileSystem::Protocol::Https);
    Fill(folder / "ro/sub", "secret");
  }

  // The text is the file's contents, a folder name in the tree and the link's target, so entries
  // that come from one folder can be told from another's.
  static void Fill(const std::string& path, const std::string& text) {
    fs::create_directories(path + "/empty");
    fs::create_directories(path + "/tree/" + text);
    WriteTestFile(path + "/file", text);
    fs::create_symlink(text, path + "/link");
  }

  // Every operation, with /rw/d swapped for a link to /ro/sub at each of its checks in turn.
  void TryEveryOperation() {
    uint32_t result;
    const auto done = [&](const Status& status, auto&&...) { result = status.GetId(); };
    const SSH2::SftpAttrib none(6);
    SSH2::SftpAttrib mode(6);
    mode.SetPermissions(0600);
    const std::pair<const char*, std::function<void()>> operations[] = {
        {"remove", [&] { files->DeleteFile("d/file", done); }},
        {"rmdir", [&] { files->DeleteDirectory("d/empty", done); }},
        {"mkdir", [&] { files->CreateDirectory("d/new", none, done); }},
        {"rename out", [&] { files->Rename("d/file", "new", 0, done); }},
        {"rename in", [&] { files->Rename("own/file", "d/file", rename_flag::kNative, done); }},
        {"replace tree", [&] { files->Rename("own", "d/tree", rename_flag::kOverwrite, done); }},
        {"copy out", [&] { files->CopyFile("d/file", "new", false, none, done); }},
        {"copy in", [&] { files->CopyFile("own/file", "d/file", true, none, done); }},
        {"link out", [&] { files->CreateLink("new", "d/file", /*symbolic=*/false, done); }},
        {"link in", [&] { files->CreateLink("d/new", "own/file", /*symbolic=*/false, done); }},
        {"symlink", [&] { files->CreateLink("d/new", "/rw/own", /*symbolic=*/true, done); }},
        {"create", [&] { result = Write("d/new", open_flag::kCreateNew); }},
        {"setstat", [&] { files->SetStat("d/file", mode, done); }},
        {"stat", [&] { files->Stat("d/file", 0, done); }},
        {"lstat", [&] { files->LStat("d/file", 0, done); }},
        {"lstat folder/", [&] { files->LStat("d/tree/", 0, done); }},
        {"readlink", [&] { files->ReadLink("d/link", done); }},
        {"realpath", [&] { files->FindCanonicalPath("d/file", done); }},
        {"statvfs", [&] { files->GetSpaceAvailable("d/file", done); }},
        {"opendir", [&] { files->OpenDirectory("d/tree", done); }},
    };
    const std::set<std::string> kGivingNames = {"rename out", "rename in", "replace tree",
                                                "link out", "link in"};
    const std::string before = Describe("ro");
    for (const auto& [name, operation] : operations) {
      // An operation with three checks runs with swapAt from 1 to 4. The fourth run counts only 3
      // checks, so no swap happens, and 3 >= 4 then ends the loop.
      for (int swapAt = 1, checks = swapAt; checks >= swapAt - 1; ++swapAt) {
        SCOPED_TRACE(name + (" at check " + std::to_string(swapAt)));
        for (const auto& entry : fs::directory_iterator(folder / "rw")) fs::remove_all(entry);
        Fill(folder / "rw/d", "plain");
        Fill(folder / "rw/own", "own");
        checks = 0;
        listedUser->onCheck = [&] {
          if (++checks != swapAt) return;
          // The checked folder lives on as "was", so work in an already open folder still lands
          // there, while a new lookup of "d" ends up in ro/sub.
          fs::rename(folder / "rw/d", folder / "rw/was");
          fs::create_directory_symlink(folder / "ro/sub", folder / "rw/d");
        };
        operation();
        // The callback refers to local variables of this function, and the user outlives them.
        listedUser->onCheck = {};
        // These operations open the folders before they check the rights, and work in the open
        // ones.
        const bool mayGoOn = kGivingNames.contains(name);
        // With 2 checks and swapAt 3 nothing was swapped, so the operation must succeed; with 3 or
        // more checks it must fail. For the giving names either result passes, but "ro" must still
        // be unchanged.
        EXPECT_TRUE((result == 0) == (checks < swapAt) || mayGoOn) << result;
        ASSERT_EQ(Describe("ro"), before);
      }
    }
  }
};

TEST_F(LinkRacesTest, OperationsWorkOnTheFolderThatWasChecked) {
  TryEveryOperation();
}

TEST_F(LinkRacesTest, OperationsDoSoWithoutOpenat2) {
  // A seccomp filter can't be removed again, so this must run in the child process that
  // EXPECT_EXIT starts.
  const auto tryWithout = [&] {
    // On a match the jump goes on to the ENOSYS line; otherwise it skips that line and allows the
    // call.
    sock_filter rules[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_openat2, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | ENOSYS),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    const sock_fprog filter = {std::size(rules), rules};
    if (prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) != 0 ||
        prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter) != 0) {
      _exit(2);
    }
    TryEveryOperation();
    // The parent sees only the exit code, so failed expectations of the child have to be turned
    // into one.
    _exit(HasFailure());
  };
  EXPECT_EXIT(tryWithout(), testing::ExitedWithCode(0), "");
}

TEST_F(LinkRacesTest, ASlashBehindALinkChangesNoTarget) {
  fs::create_directory(folder / "rw/empty");
  fs::create_directory_symlink("empty", folder / "rw/link");
  const std::string before = Describe("rw");
  // The slash asks for a directory, and the link itself isn't one.
  constexpr uint32_t kRefusal = ENOTDIR;
  EXPECT_EQ(Run([&](auto done) { files->DeleteDirectory("link/", done); }), kRefusal);
  EXPECT_EQ(Run([&](auto done) { files->DeleteFile("link/", done); }), kRefusal);
  EXPECT_EQ(Run([&](auto done) { files->Rename("link/", "new", 0, done); }), kRefusal);
  EXPECT_EQ(Describe("rw"), before);
  EXPECT_EQ(Run([&](auto done) { files->Rename("empty/", "new/", 0, done); }), 0u);
  EXPECT_EQ(Run([&](auto done) { files->DeleteDirectory("new/", done); }), 0u);
}

// The rules for file names aren't applied to directories, so the file would get around them.
TEST_F(LinkRacesTest, AFileIsNotRenamedAsADirectory) {
  fs::create_directory(folder / "rw/d");
  // It may run at several checks: it removes whatever is called "d" and writes the file again.
  listedUser->onCheck = [&] {
    fs::remove(folder / "rw/d");
    WriteTestFile(folder / "rw/d", "program");
  };
  EXPECT_NE(Run([&](auto done) { files->Rename("d", "run.exe", 0, done); }), 0u);
  EXPECT_FALSE(fs::exists(folder / "rw/run.exe"));
}
