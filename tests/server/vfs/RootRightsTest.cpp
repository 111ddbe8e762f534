/*
 * Checks that an operation is judged by the rights of the root in which its path ends, whichever
 * links, hard links, mounts, nested roots or concurrent renames lead there. A table of operations
 * runs over trees that MakeTrees builds anew, and descriptions of a tree before and after show
 * that a refusal has changed nothing. For races, OtherRename forks a second process that holds the
 * rename lock. Some tests change the umask, the mount namespace or file owners, which needs the
 * privileges of root.
 */
#include <fcntl.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include <chrono>

#include "Library/VUtils/text/Encoding.h"
#include "server/vfs/RenameLock.h"
#include "tests/server/vfs/RootsFixture.h"

using namespace open_flag;
using namespace std::chrono_literals;
using file_access::kReadData;
using namespace root_right;

// Two roots: «open» grants all rights, «fixed» those that the test chooses. «beside» lies outside
// the roots. The operations work in «fixed», or between both roots.
class RootRightsTest : public RootsTest {
 protected:
  // The folder passed to run ends in a slash, as names are appended to it directly, and the result
  // is 0 or the error code. The rights must be exact: a missing bit fails the run that grants just
  // these, and a superfluous bit fails the run that leaves it out.
  struct Operation {
    const char* name;
    uint32_t rights;  // that the operation needs in that folder
    std::function<uint32_t(const VString& folder)> run;
  };

  // Builds three equal trees, each with an empty folder, a file and a link to it, and begins a
  // session on two of them. The rights apply to «fixed». The order matters: the roots are
  // configured when their folders exist, and Begin comes last so that the session knows them.
  void MakeTrees(uint32_t rights) {
    // Tests call this many times, and the roots of the last call would otherwise still be in the
    // list.
    session->config->SFTPVirtualDirectories.SetValue({});
    for (const char* name : {"open", "fixed", "beside"}) {
      std::filesystem::remove_all(folder / name);
      std::filesystem::create_directories(folder / name + "/empty");
      // The text is the folder's own name, so a file that has been moved or copied still tells its
      // origin.
      WriteTestFile(folder / name + "/file", name);
      std::filesystem::create_symlink("file", folder / name + "/link");
    }
    // These links wait until the loop is over, since it removes and rebuilds «open». One leads
    // into the other root, the other out of both.
    std::filesystem::create_directory_symlink("../fixed", folder / "open/fixed");
    std::filesystem::create_directory_symlink("../beside", folder / "open/beside");
    AddRoot("open");
    AddRoot("fixed", rights);
    Begin();
  }

  uint32_t Rename(const VString& from, const VString& to, uint32_t flags = 0) {
    return Run([&](auto done) { files->Rename(from, to, flags, done); });
  }
  uint32_t Copy(const VString& from, const VString& to) {
    return Run([&](auto done) { files->CopyFile(from, to, true, SSH2::SftpAttrib(3), done); });
  }
  // The new name comes first and the existing file second, the reverse of link(2).
  uint32_t Link(const VString& link, const VString& target, bool symbolic) {
    return Run([&](auto done) { files->CreateLink(link, target, symbolic, done); });
  }
  // Changes the mode through an open handle.
  template <class Handle>
  static uint32_t ChangeMode(const Status& opened, const Handle& handle) {
    // When the opening is refused, its error is the result and the handle isn't touched.
    if (!opened) return opened.GetId();
    return Run([&](auto done) { (*handle)->SetStat(MakeMode(0700), done); });
  }
  static SSH2::SftpAttrib MakeMode(uint32_t mode) {
    SSH2::SftpAttrib attributes(3);
    attributes.SetPermissions(mode);
    return attributes;
  }

  // The rights are those needed in «fixed», as «open» grants everything. Moving a file within a
  // folder takes the rights to delete and to create. Moving it to «open» takes kReadFile as well,
  // because the user could read it there. A directory that moves may hold files of all kinds, so
  // it takes more. The operations use up «file» and «empty» or create «new», and need fresh trees
  // each time.
  const std::vector<Operation> operations = {
      {"read", kReadFile,
       [&](auto at) { return Write(at + "file", kOpenExisting, kReadData, ""); }},
      {"write", kWriteFile, [&](auto at) { return Write(at + "file", kOpenExisting); }},
      {"write by a generic bit", kWriteFile | kChangeAttributes,
       [&](auto at) { return Write(at + "file", kOpenExisting, 0x40000000); }},
      {"append", kWriteFile,
       [&](auto at) { return Write(at + "file", kOpenExisting | kAppend, 0); }},
      {"truncate", kWriteFile,
       [&](auto at) { return Write(at + "file", kTruncateExisting, 0, ""); }},
      {"create or truncate", kWriteFile | kCreateFile,
       [&](auto at) { return Write(at + "file", kCreateTruncate, 0, ""); }},
      {"create", kCreateFile, [&](auto at) { return Write(at + "new", kCreateNew, 0, ""); }},
      {"open or create", kCreateFile,
       [&](auto at) { return Write(at + "new", kOpenOrCreate, 0, ""); }},
      {"change through a file", kReadFile | kChangeAttributes,
       [&](auto at) {
         // If the callback didn't run, this value would remain, and it's neither a success nor an
         // expected error.
         uint32_t id = UINT32_MAX;
         files->CreateFile(at + "file", {}, [&](const Status& opened, auto handle) {
           id = ChangeMode(opened, handle);
         });
         return id;
       }},
      {"change through a directory", kListDirectory | kChangeAttributes,
       [&](auto at) {
         // Opening needs kListDirectory, and the change through the handle kChangeAttributes.
         // ChangeMode returns the error of whichever step is refused.
         uint32_t id = UINT32_MAX;
         files->OpenDirectory(at + "empty", [&](const Status& opened, auto handle) {
           id = ChangeMode(opened, handle);
         });
         return id;
       }},
      {"change", kChangeAttributes,
       [&](auto at) {
         // The path names the link, but the change is meant for the file behind it.
         return Run([&](auto done) { files->SetStat(at + "link", MakeMode(0700), done); });
       }},
      {"stat", kReadAttributes,
       [&](auto at) { return Run([&](auto done) { files->Stat(at + "link", 0, done); }); }},
      {"lstat", kReadLinkAttributes,
       [&](auto at) { return Run([&](auto done) { files->LStat(at + "link", 0, done); }); }},
      {"read a link", kReadLink,
       [&](auto at) { return Run([&](auto done) { files->ReadLink(at + "link", done); }); }},
      {"realpath", kCanonicalizePath,
       [&](auto at) {
         return Run([&](auto done) { files->FindCanonicalPath(at + "link", done); });
       }},
      {"free space", kReadFreeSpace,
       [&](auto at) { return Run([&](auto done) { files->GetSpaceAvailable(at, done); }); }},
      {"list", kListDirectory,
       [&](auto at) { return Run([&](auto done) { files->OpenDirectory(at, done); }); }},
      {"make a directory", kCreateDirectory,
       [&](auto at) {
         return Run(
             [&](auto done) { files->CreateDirectory(at + "new", SSH2::SftpAttrib(3), done); });
       }},
      {"delete", kDeleteFile,
       [&](auto at) { return Run([&](auto done) { files->DeleteFile(at + "file", done); }); }},
      {"delete a directory", kDeleteDirectory,
       [&](auto at) {
         return Run([&](auto done) { files->DeleteDirectory(at + "empty", done); });
       }},
      {"rename", kDeleteFile | kCreateFile,
       [&](auto at) { return Rename(at + "link", at + "new"); }},
      {"rename a directory", kDeleteDirectory | kCreateDirectory,
       [&](auto at) { return Rename(at + "empty", at + "new"); }},
      {"move away", kDeleteFile | kReadFile,
       [&](auto at) { return Rename(at + "file", "/open/new"); }},
      {"move a directory away",
       kDeleteDirectory | kDeleteFile | kReadFile | kWriteFile | kListDirectory,
       [&](auto at) { return Rename(at + "empty", "/open/new"); }},
      {"bring a directory", kCreateDirectory | kCreateFile,
       [&](auto at) { return Rename("/open/empty", at + "new"); }},
      {"replace", kDeleteFile | kCreateFile,
       [&](auto at) { return Rename("/open/file", at + "file", rename_flag::kOverwrite); }},
      {"replace natively", kDeleteFile | kCreateFile,
       [&](auto at) { return Rename("/open/file", at + "file", rename_flag::kNative); }},
      {"copy away", kReadFile, [&](auto at) { return Copy(at + "file", "/open/new"); }},
      {"copy", kWriteFile | kCreateFile, [&](auto at) { return Copy("/open/file", at + "new"); }},
      {"copy over", kWriteFile, [&](auto at) { return Copy("/open/file", at + "file"); }},
      {"link", kCreateLink, [&](auto at) { return Link(at + "new", "/open/file", true); }},
  };
};

TEST_F(RootRightsTest, EveryOperationAsksTheRootThatItEndsIn) {
  for (const Operation& operation : operations) {
    // Both ways end in the same folder. The second passes through «open», whose full rights must
    // not count there.
    for (const char* way : {"/fixed/", "/open/fixed/"}) {
      SCOPED_TRACE(std::string(operation.name) + " in " + way);
      MakeTrees(operation.rights);
      // Exactly the listed rights are granted, and they must suffice.
      EXPECT_EQ(operation.run(way), 0u);

      // Takes the needed rights one bit at a time: for binary 101 it tests 1, skips 2, tests 4 and
      // ends at 8.
      for (uint32_t right = 1; right <= operation.rights; right <<= 1) {
        if (!(operation.rights & right)) continue;
        // The other rights stay granted, so a refusal can come from the missing one alone.
        MakeTrees(kAll & ~right);
        const std::string before = Describe("fixed");
        EXPECT_EQ(operation.run(way), static_cast<uint32_t>(EACCES)) << right;
        EXPECT_EQ(Describe("fixed"), before);
      }
    }
  }
}

TEST_F(RootRightsTest, NothingLeadsOutOfTheRoots) {
  for (const Operation& operation : operations) {
    // The ways out are a link, a name beside the roots, and a climb from the other root. In the
    // last, «/open/fixed» is «/fixed», one «..» reaches «/», the next stays there, and «beside»
    // isn't a root.
    for (const char* way : {"/open/beside/", "/open/../beside/", "/open/fixed/../../beside/"}) {
      MakeTrees(kAll);
      const std::string before = Describe("beside");
      EXPECT_EQ(operation.run(way), static_cast<uint32_t>(ENOENT)) << operation.name << way;
      EXPECT_EQ(Describe("beside"), before) << operation.name << way;
    }
  }
}

// The path's last name is a link that leads out of the roots: to a file, or to a free name.
TEST_F(RootRightsTest, NoLinkIsFollowedOut) {
  const auto tryAll = [&](const VString& link) {
    const uint32_t results[] = {
        Write(link, kOpenExisting),
        Write(link, kOpenOrCreate),
        Write(link, kCreateTruncate),
        Write(link, kOpenOrCreate | kAppend),
        Write(link, kOpenExisting, kReadData, ""),
        Copy("/open/file", link),
        Run([&](auto done) { files->SetStat(link, MakeMode(0700), done); }),
        Run([&](auto done) { files->CreateDirectory(link, SSH2::SftpAttrib(3), done); }),
        Run([&](auto done) { files->LStat(link + "/", 0, done); }),
    };
    // The reference matters: its distance from the start of the array is the number of the attempt
    // that succeeded, and a copy would have no such distance.
    for (const uint32_t& result : results) EXPECT_NE(result, 0u) << &result - results;
  };
  MakeTrees(kAll);
  const std::string before = Describe("beside");
  // «full» leads to a file that exists and «free» to a name not yet taken, which opening with
  // creation would fill in «beside».
  std::filesystem::create_symlink("../beside/file", folder / "open/full");
  std::filesystem::create_symlink("../beside/new", folder / "open/free");
  tryAll("/open/full");
  tryAll("/open/free");
  EXPECT_EQ(Link("/open/second", "/open/full", /*symbolic=*/false), 0u);  // to the link itself
  tryAll("/open/second");
  // Renaming and deleting work on the link itself and not on its target, so they're allowed.
  EXPECT_EQ(Rename("/open/full", "/open/free", rename_flag::kOverwrite), 0u);
  EXPECT_EQ(Run([&](auto done) { files->DeleteFile("/open/free", done); }), 0u);
  EXPECT_EQ(Describe("beside"), before);
}

// The inner root grants all rights, also to a file that a rename or a hard link brings there.
TEST_F(RootRightsTest, ARootWithinAnotherOpensNothingOfIt) {
  // Can run twice, since create_directory accepts a folder that is already there. The inner root
  // is added without a limit of rights, the outer one with those given.
  const auto makeRoots = [&](uint32_t outerRights) {
    session->config->SFTPVirtualDirectories.SetValue({});
    std::filesystem::create_directory(folder / "outer");
    WriteTestFile(folder / "outer/file", "text");
    AddRoot("outer/inner");
    AddRoot("outer", outerRights);
    Begin();
  };
  // A second name in the inner root would make the file writable, though «outer» grants no more
  // than reading.
  makeRoots(kReadFile);
  EXPECT_EQ(Link("/outer/inner/new", "/outer/file", false), static_cast<uint32_t>(EACCES));
  // Here the user may delete the file but not read it, and after the move the inner root would let
  // him read it.
  makeRoots(kDeleteFile);
  EXPECT_EQ(Rename("/outer/file", "/outer/inner/new"), static_cast<uint32_t>(EACCES));
}

// Another session: it renames a folder once this session has resolved its paths and waits for the
// lock.
class OtherRename {
 public:
  // Returns once the child holds the lock. The rename runs in the child, so its changes on disk
  // reach the test, but changes to variables don't.
  OtherRename(const std::string& folder, const std::function<void()>& rename) {
    int held[2];
    if (pipe(held) != 0) abort();
    process_ = fork();
    if (process_ == 0) {
      {
        // The lock must be taken before the pipe is closed, because the closing is the signal to
        // the parent. The inner block releases it at its end, as _exit runs no destructors.
        const RenameLock lock(open(folder.c_str(), O_PATH));
        close(held[0]);
        close(held[1]);
        while (!IsWaitedFor()) usleep(1000);
        rename();
      }
      // A plain exit would run the test program's own cleanup a second time, in the child.
      _exit(0);
    }
    // While the parent kept its writing end open, the read below would wait forever.
    close(held[1]);
    char none;
    // Nothing is written to the pipe. The result 0 is the end of the stream, which comes when the
    // child has closed its copy.
    EXPECT_EQ(read(held[0], &none, 1), 0);
    close(held[0]);
  }
  // Waits until the child is gone, so the next round doesn't meet its lock.
  ~OtherRename() { waitpid(process_, nullptr, 0); }

 private:
  // The first field of this file is the number of the system call in which the parent is blocked.
  // While it waits for the lock, it sleeps between its attempts. The space ends the number:
  // without it, 23 would also match 230.
  static bool IsWaitedFor() {
    const std::string call = ReadTestFile("/proc/" + std::to_string(getppid()) + "/syscall");
    return call.starts_with(std::to_string(SYS_clock_nanosleep) + " ");
  }

  pid_t process_;
};

// Another session moves the file's folder, and puts a secret file in the place of this file.
TEST_F(RootRightsTest, AFolderThatMovesMeanwhileTakesNothingAlong) {
  // Opened before the fork, so that both processes work with the same lock file.
  ASSERT_TRUE(RenameLock::OpenFile((folder / "renames").c_str()));
  std::filesystem::create_directories(folder / "outer");
  AddRoot("outer/inner");
  AddRoot("outer", kDeleteFile | kCreateFile | kDeleteDirectory | kCreateDirectory | kCreateLink);
  Begin();
  // Empties the inner root but keeps its folder, because the session that began above goes on
  // using it.
  const auto makeTree = [&] {
    for (const auto& entry : std::filesystem::directory_iterator(folder / "outer/inner")) {
      std::filesystem::remove_all(entry);
    }
    std::filesystem::remove_all(folder / "outer/away");
    std::filesystem::create_directory(folder / "outer/inner/sub");
    WriteTestFile(folder / "outer/inner/sub/file", "own");
    WriteTestFile(folder / "outer/secret", "secret");
  };
  const char *from = "/outer/inner/sub/file", *to = "/outer/inner/new";
  const std::function<uint32_t()> operations[] = {
      [&] { return Rename(from, to); },
      [&] { return Link(to, from, false); },
  };
  for (const auto& operation : operations) {
    SCOPED_TRACE(&operation - operations);
    makeTree();
    {
      // This session has found «sub» in the inner root and waits. Meanwhile «sub» becomes
      // outer/away, and its «file» is the secret. Once the lock is free, the folder's place must
      // be checked again: it now lies in «outer», which doesn't grant reading, hence the refusal.
      const OtherRename other(folder / "outer", [&] {
        std::filesystem::rename(folder / "outer/inner/sub", folder / "outer/away");
        std::filesystem::rename(folder / "outer/secret", folder / "outer/away/file");
      });
      EXPECT_EQ(operation(), static_cast<uint32_t>(EACCES));
    }
    // «sub» has left, and no «new» has come in its place.
    EXPECT_TRUE(std::filesystem::is_empty(folder / "outer/inner"));
    EXPECT_EQ(ReadTestFile(folder / "outer/away/file"), "secret");

    makeTree();
    {
      // The counterpart: the folder gets another name but stays in the inner root, so the
      // operation goes through and takes the right file.
      const OtherRename other(folder / "outer", [&] {
        std::filesystem::rename(folder / "outer/inner/sub", folder / "outer/inner/other");
      });
      EXPECT_EQ(operation(), 0u);
    }
    EXPECT_EQ(ReadTestFile(folder / "outer/inner/new"), "own");
  }
}

// Another user's program can keep a folder busy, so that a rename there hangs and keeps the lock.
TEST_F(RootRightsTest, AnUploadGetsItsNameWhileAnotherRenameHangs) {
  int hang[2];
  ASSERT_TRUE(RenameLock::OpenFile((folder / "renames").c_str()));
  ASSERT_EQ(pipe(hang), 0);
  std::filesystem::create_directories(folder / "root/sub");
  WriteTestFile(folder / "root/part", "");
  AddRoot("root");
  Begin();
  const OtherRename other(folder / "root", [&] {
    // The child inherits this end too, and its own copy would keep the read below from ending.
    close(hang[1]);
    char none;
    if (read(hang[0], &none, 1) != 0) abort();
  });
  // A rename within one folder doesn't wait for the lock, which the child holds all this time.
  EXPECT_EQ(Rename("/root/part", "/root/whole"), 0u);

  // A rename from one folder to another needs the lock, and gives up after its longest wait.
  const int held = open((folder / "root").c_str(), O_PATH);
  EXPECT_FALSE(RenameLock(held, /*longestWait=*/1));
  EXPECT_EQ(errno, EBUSY);
  close(held);
  // Ends the child's read. This has to happen before «other» is destroyed, as its destructor waits
  // for the child to exit.
  close(hang[1]);
  close(hang[0]);
}

// The mount shows a part of one root as another root, though neither lies in the other by name.
TEST_F(RootRightsTest, AMountOpensNothingOfAnotherRoot) {
  // Gives the process its own mount namespace. Marking the mounts private keeps the bind mount
  // below from spreading to the rest of the system.
  ASSERT_EQ(unshare(CLONE_NEWNS), 0);
  ASSERT_EQ(mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr), 0);
  // In the system's list of mounts, «\r» isn't escaped, and doesn't end a field.
  std::filesystem::create_directories(folder / "outer/su\rb");
  WriteTestFile(folder / "outer/file", "text");
  std::filesystem::create_directory(folder / "view");
  const std::string view = folder / "view";
  ASSERT_EQ(mount((folder / "outer/su\rb").c_str(), view.c_str(), nullptr, MS_BIND, nullptr), 0);
  // A file that comes into «su\rb» also appears in «view», where reading is granted. So the right
  // that «outer» withholds decides.
  AddRoot("outer", kAll & ~kReadFile);
  AddRoot("view");
  Begin();

  constexpr uint32_t kRefusal = EACCES;
  EXPECT_EQ(Rename("/outer/file", "/outer/su\rb/new"), kRefusal);
  EXPECT_EQ(Link("/outer/su\rb/new", "/outer/file", false), kRefusal);
  // «new» lies in «outer» but not in the mounted part, so the rename shows the file nowhere else.
  EXPECT_EQ(Rename("/outer/file", "/outer/new"), 0u);
  // A mount point can't be removed, so it's released before the test's folder is cleaned up.
  EXPECT_EQ(umount(view.c_str()), 0);
}

// If the inner root is missing for a while, the next session opens whatever has its path by then.
TEST_F(RootRightsTest, NothingTakesThePlaceOfAnInnerRoot) {
  constexpr uint32_t kAllDirectories = kListDirectory | kCreateDirectory | kDeleteDirectory;
  // «protected» has an «inner» of its own. If it took the place of «sub», its subfolder would have
  // the path of the root sub/inner.
  const auto makeRoots = [&](const char* inner, uint32_t outerRights) {
    session->config->SFTPVirtualDirectories.SetValue({});
    std::filesystem::remove_all(folder / "outer");
    std::filesystem::create_directories(folder / "outer/protected/inner");
    std::filesystem::create_directories(folder / "outer/" + inner);
    WriteTestFile(folder / "outer/protected/file", "text");
    AddRoot("outer", outerRights);
    AddRoot(std::string("outer/") + inner);
    Begin();
  };
  constexpr uint32_t kRefusal = EACCES;

  makeRoots("inner", kCreateFile | kCreateDirectory | kCreateLink);
  std::filesystem::remove(folder / "outer/inner");
  Begin();
  // «outer» was added first, so index 1 is the inner root, which stays listed although its folder
  // is gone.
  ASSERT_TRUE(files->GetRoots().at(1).isUnavailable);
  EXPECT_EQ(
      Run([&](auto done) { files->CreateDirectory("/outer/inner", SSH2::SftpAttrib(3), done); }),
      0u);
  // The folder just created has the inner root's path. The next session would open it with all
  // rights, and the file linked there with it.
  EXPECT_EQ(Link("/outer/inner/new", "/outer/protected/file", false), kRefusal);

  makeRoots("inner", kReadFile | kAllDirectories);
  EXPECT_EQ(Rename("/outer/inner", "/outer/away"), 0u);
  Begin();
  // The first rename was allowed, but what comes to the free place would be the inner root of the
  // next session. Under another name the same folder may move.
  EXPECT_EQ(Rename("/outer/protected", "/outer/inner"), kRefusal);
  EXPECT_EQ(Rename("/outer/protected", "/outer/other"), 0u);

  // Two levels down, in the same session.
  makeRoots("sub/inner", kReadFile | kAllDirectories);
  EXPECT_EQ(Rename("/outer/sub", "/outer/away"), 0u);
  EXPECT_EQ(Rename("/outer/protected", "/outer/sub"), kRefusal);

  // The administrator's own link leads to the inner root, and a folder would take the link's place.
  makeRoots("sub/inner", kAllDirectories | kDeleteFile);
  // From now on outer/sub is a link, and the inner root lies outside «outer» by its real path. The
  // way to it still goes through «outer», and that way is protected.
  std::filesystem::rename(folder / "outer/sub", folder / "sub");
  std::filesystem::create_directory_symlink(folder / "sub", folder / "outer/sub");
  Begin(VirtualFileSystem::Protocol::Https);
  EXPECT_EQ(files->GetRoots().size(), 2u);
  EXPECT_EQ(Rename("/outer/protected", "/outer/sub", rename_flag::kOverwrite), kRefusal);

  // With all rights on «outer», the folder may leave and come back to its place.
  makeRoots("sub/inner", kAll);
  EXPECT_EQ(Rename("/outer/sub", "/outer/away"), 0u);
  EXPECT_EQ(Rename("/outer/away", "/outer/sub"), 0u);

  // A link that is moved onto the way to the inner root would lead it elsewhere.
  std::filesystem::remove(folder / "outer/protected/inner");
  // The target «..» is counted from the folder that holds the link. At /outer/sub/inner it would
  // mean «outer», and the inner root would show the whole of it. That is refused even with all
  // rights, whether the link moves with its folder or by itself.
  std::filesystem::create_directory_symlink("..", folder / "outer/protected/inner");
  EXPECT_EQ(Rename("/outer/sub", "/outer/away"), 0u);
  EXPECT_EQ(Rename("/outer/protected", "/outer/sub"), kRefusal);
  std::filesystem::create_directory(folder / "outer/sub");
  EXPECT_EQ(Rename("/outer/protected/inner", "/outer/sub/inner"), kRefusal);
  EXPECT_EQ(Rename("/outer/protected/inner", "/outer/sub/other"), 0u);
}

// kOpenOrCreate asks for kCreateFile when the file is missing, not merely because the flag would
// allow a creation.
TEST_F(RootRightsTest, AnExistingFileOpensWithoutTheRightToCreate) {
  MakeTrees(kReadFile);
  EXPECT_EQ(Write("/fixed/file", kOpenOrCreate, kReadData, ""), 0u);
  EXPECT_EQ(Write("/fixed/new", kOpenOrCreate, kReadData, ""), static_cast<uint32_t>(EACCES));
}

// Outside the roots, a path gets the same answer whether a file is there or not.
TEST_F(RootRightsTest, LinksThatLeadOutTellNothing) {
  MakeTrees(kAll);
  std::filesystem::create_symlink("../beside/file", folder / "open/full");
  std::filesystem::create_symlink("../beside/new", folder / "open/free");
  // Here «file» isn't a folder, for which the system has an error of its own. The client must get
  // the same answer as for «full» and «free».
  std::filesystem::create_symlink("../beside/file/x", folder / "open/wrong");
  WriteTestFile(folder / "above", "");
  std::filesystem::create_symlink("../above", folder / "open/up");
  for (const char* path :
       {"/open/beside/file", "/open/beside/file/x", "/open/beside/new/x", "/open/beside/new/x/y",
        "/open/up/x", "/open/full", "/open/free", "/open/wrong"}) {
    SCOPED_TRACE(path);
    const uint32_t results[] = {
        Write(path, kOpenOrCreate),
        Write(path, kOpenExisting),
        Copy("/open/file", path),
        Link("/open/new", path, true),
        Run([&](auto done) { files->Stat(path, 0, done); }),
    };
    // Skips the 6 characters of «/open/». If no slash follows, as in «/open/full», the path itself
    // is the link; «/open/up/x» goes on behind one.
    const bool isLink = strchr(path + 6, '/') == nullptr;
    // Opening with creation gives EACCES for a link that leads out, since its name is taken in
    // «open». The other attempts give ENOENT, whatever lies behind the link.
    const uint32_t expected[] = {static_cast<uint32_t>(isLink ? EACCES : ENOENT), ENOENT, ENOENT,
                                 ENOENT, ENOENT};
    for (size_t i = 0; i < std::size(results); ++i) EXPECT_EQ(results[i], expected[i]) << i;
    if (!isLink) {
      EXPECT_EQ(Run([&](auto done) {
                  files->CreateDirectory(VString(path) + "/x", SSH2::SftpAttrib(3), done);
                }),
                static_cast<uint32_t>(ENOENT));
    }
    // The server waits for a missing parent, and the delay would tell the client.
    EXPECT_FALSE(files->IsParentMissing(VString(path) + "/x"));
  }
  // Within the roots the reason is told.
  EXPECT_EQ(Write("/open/file/x", kOpenOrCreate), static_cast<uint32_t>(ENOTDIR));
  // The path goes through a link, but ends in another root of the user, so here too the true
  // reason may be told.
  EXPECT_EQ(Write("/open/fixed/file/x", kOpenOrCreate), static_cast<uint32_t>(ENOTDIR));
}

// The link count of the folder above the root would tell how many customers have a folder there.
TEST_F(RootRightsTest, TheFolderAboveARootTellsNothing) {
  MakeTrees(kAll);
  const auto getLinksAbove = [&](const char* path) {
    // A folder's link count isn't 0, so a listing without «..» fails the comparison.
    uint64_t links = 0;
    files->OpenDirectory(path, [&](const Status&, auto directory) {
      (*directory)->GetNextEntries(1000, [&](const Status&, const auto& entries) {
        for (const auto& entry : entries) {
          if (entry.name == "..") links = entry.attributes.linkCount;
        }
      });
    });
    return links;
  };
  const auto getLinks = [&](const char* name) {
    return std::filesystem::hard_link_count(folder / name);
  };
  // For the root itself, «..» shows the root's own count. In the folder below, «..» really is the
  // root, and the number is the same.
  EXPECT_EQ(getLinksAbove("/open"), getLinks("open"));
  EXPECT_EQ(getLinksAbove("/open/empty"), getLinks("open"));
}

// By such links, a user could find out which files lie outside the roots.
TEST_F(RootRightsTest, NoLinkLeadsOutAndBack) {
  // The other user must be able to pass through the test's folder. Otherwise the refusals would
  // come from its mode, and prove nothing about the links.
  const mode_t mask = umask(022);
  chmod(folder.GetPath().c_str(), 0755);
  MakeTrees(kAll);
  ASSERT_EQ(mkdir((folder / "beside/closed").c_str(), 0), 0);
  // The user needs to own «open» to create links there.
  ASSERT_EQ(chown((folder / "open").c_str(), 65534, 0), 0);
  listedUser->uid = 65534;
  const auto stat = [&] { return Run([&](auto done) { files->Stat("/open/around", 0, done); }); };
  // The links lead through a missing name, a folder, a file and a closed folder in «beside», then
  // back to open/file. The system itself would reach the file through «empty/..» and fail with
  // different errors on others, so equal answers hide what is there.
  for (const char* way : {"new/..", "empty/..", "file/..", "closed/new/../.."}) {
    SCOPED_TRACE(way);
    std::filesystem::create_symlink("../beside/" + std::string(way) + "/../open/file",
                                    folder / "open/around");
    EXPECT_EQ(stat(), static_cast<uint32_t>(ENOENT));
    EXPECT_EQ(Write("/open/around", kOpenOrCreate), static_cast<uint32_t>(EACCES));
    EXPECT_EQ(Link("/open/new", "/open/around", true), 0u);
    std::filesystem::remove(folder / "open/around");
    std::filesystem::remove(folder / "open/new");
  }
  // Links may lead through another root, or an administrator's own link outside the roots.
  std::filesystem::create_symlink("../open/file", folder / "beside/back");
  for (const char* way : {"../fixed/../open/file", "../beside/back"}) {
    std::filesystem::create_symlink(way, folder / "open/around");
    EXPECT_EQ(stat(), 0u) << way;
    std::filesystem::remove(folder / "open/around");
  }
  // The umask belongs to the whole process, and would otherwise carry over to later tests.
  listedUser->uid = 0;
  umask(mask);
}

// All internal users work as the Unix account that owns the folder.
TEST_F(RootRightsTest, AnInternalUserCannotShutACommonRoot) {
  MakeTrees(kAll);
  // A link to «.» is one more name for the root, besides «/open» and «/open/empty/..».
  std::filesystem::create_symlink(".", folder / "open/around");
  listedUser->isInternal = true;
  SetServerConfig(session->config);
  const std::string before = Describe("");
  const auto change = [&](const char* path, uint32_t mode = 0700) {
    return Run([&](auto done) { files->SetStat(path, MakeMode(mode), done); });
  };
  for (const char* path : {"/open", "/open/empty/..", "/open/around"}) {
    EXPECT_EQ(change(path), static_cast<uint32_t>(EACCES)) << path;
    // The same rule must hold for a handle, where the change no longer names a path.
    files->OpenDirectory(path, [&](const Status& opened, auto handle) {
      EXPECT_EQ(ChangeMode(opened, handle), static_cast<uint32_t>(EACCES)) << path;
    });
  }
  EXPECT_EQ(Describe(""), before);
  EXPECT_EQ(change("/open/empty"), 0u);

  // An internal user who may not delete folders can't close one either: it may be another user's
  // root.
  MakeTrees(kAll & ~kDeleteDirectory);
  std::filesystem::create_directory_symlink("../fixed/empty", folder / "open/around");
  const auto mode = [&](const std::string& path) {
    return static_cast<uint32_t>(std::filesystem::status(folder / path).permissions());
  };
  const uint32_t usual = mode("fixed/empty");
  // The answer is a success, yet the folder keeps its mode, as the comparison with «usual» below
  // shows.
  for (const char* path : {"/fixed/empty", "/open/around"}) EXPECT_EQ(change(path, 0), 0u) << path;
  for (const uint32_t access : {+kReadData, +file_access::kWriteAttributes}) {
    files->CreateFile("/fixed/empty", {.access = access}, [&](const Status& opened, auto handle) {
      EXPECT_EQ(ChangeMode(opened, handle), 0u) << access;
    });
  }
  files->OpenDirectory("/fixed/empty", [&](const Status& opened, auto handle) {
    EXPECT_EQ(ChangeMode(opened, handle), 0u);
  });
  // The size can't be set on a folder. This error must still be reported, although the mode alone
  // would have been passed over with a success.
  SSH2::SftpAttrib withSize = MakeMode(0);
  withSize.SetSize(0);
  EXPECT_NE(Run([&](auto done) { files->SetStat("/fixed/empty", withSize, done); }), 0u);
  EXPECT_EQ(mode("fixed/empty"), usual);
  // A folder created with mode 0 would be just as closed, so it gets the usual mode instead.
  const auto make = [&](auto done) { files->CreateDirectory("/fixed/new", MakeMode(0), done); };
  EXPECT_EQ(Run(make), 0u);
  EXPECT_EQ(mode("fixed/new"), usual);
  // The rule is for folders: a file takes the mode 0.
  EXPECT_EQ(change("/fixed/file", 0), 0u);
  EXPECT_EQ(mode("fixed/file"), 0u);
  // With an account of his own, the user may change the root and close a folder, with the same
  // rights as before.
  listedUser->isInternal = false;
  EXPECT_EQ(change("/open"), 0u);
  EXPECT_EQ(change("/fixed/empty", 0), 0u);
  EXPECT_EQ(mode("fixed/empty"), 0u);

  listedUser->isInternal = true;
  listedUser->name = L"open";
  VirtualRootArray roots = session->config->SFTPVirtualDirectories;
  // With the name «open», «$user» leads to the folder «open». Such a root differs from user to
  // user, so it isn't common any more, and its mode may be changed.
  for (VirtualRoot& root : roots) root.directory = VFileNameFromNative(folder / "$user");
  session->config->SFTPVirtualDirectories.SetValue(roots);
  Begin();
  EXPECT_EQ(change("/open"), 0u);
  SetServerConfig(nullptr);
}

// Through a hard link in another root, a user could read what comes to a drop box, or change what
// was handed in.
TEST_F(RootRightsTest, AllHardLinksOfAFileLieInOneRoot) {
  MakeTrees(kAll);
  // Refused although both roots grant all rights: it's the second root that counts, not a missing
  // right.
  EXPECT_EQ(Link("/open/new", "/fixed/file", false), static_cast<uint32_t>(EACCES));
  EXPECT_EQ(Link("/fixed/new", "/fixed/file", false), 0u);
  // The file now has two names in «fixed». Moving one of them would leave it with a name in both
  // roots, while a rename within «fixed» keeps them together.
  EXPECT_EQ(Rename("/fixed/new", "/open/new"), static_cast<uint32_t>(EACCES));
  EXPECT_EQ(Rename("/fixed/new", "/fixed/other"), 0u);
  // A user who may not delete the file can't keep it by a hard link either.
  MakeTrees(kAll & ~kDeleteFile);
  EXPECT_EQ(Link("/fixed/new", "/fixed/file", false), static_cast<uint32_t>(EACCES));
}

// The access lists grant everything here, but the trees belong to root.
TEST_F(RootRightsTest, TheSystemIsAskedAsTheUser) {
  const mode_t mask = umask(022);
  chmod(folder.GetPath().c_str(), 0755);
  static_cast<FakeUser&>(*session->user).uid = 65534;
  // The rights whose use would change the tree. Operations that need none of them may succeed,
  // since the modes let other users read.
  constexpr uint32_t kChanging = kWriteFile | kCreateFile | kDeleteFile | kCreateDirectory |
                                 kDeleteDirectory | kChangeAttributes | kCreateLink;
  for (const Operation& operation : operations) {
    MakeTrees(kAll);
    const std::string before = Describe("");
    const uint32_t result = operation.run("/fixed/");
    // For «read», no right is in kChanging, and either result passes. «delete» needs kDeleteFile,
    // and so must fail.
    EXPECT_TRUE(result != 0 || !(operation.rights & kChanging)) << operation.name;
    // Compares the whole test folder and not just «fixed», so a copy that arrived in «open» would
    // show as well.
    EXPECT_EQ(Describe(""), before) << operation.name;
  }
  umask(mask);
}
