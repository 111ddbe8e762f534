/*
 * Checks the tree that clients see, in which the configured roots are the folders of a common top,
 * and what their requests really change on disk. The tests add roots and settings first, then call
 * Begin for a protocol, and then use virtual paths such as "/docs/file", which lies at docs/file
 * in the test's folder. Run turns the callback of an operation into a status number, with 0 for
 * success. A description of the disk from before is compared with a later one to show that a
 * refused request has left nothing behind. Some tests change owners and the listed user's ID, so
 * they need root.
 */
#include <sys/resource.h>
#include <sys/stat.h>

#include <regex>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "server/vfs/FolderWait.h"
#include "tests/Library/VUtils/log/LogFixture.h"
#include "tests/server/vfs/RootsFixture.h"
#include "tests/support/TestClock.h"

using Protocol = VirtualFileSystem::Protocol;

class NamespaceTest : public RootsTest {
 protected:
  uint32_t Rename(const char* from, const char* to, uint32_t flags = 0) {
    return Run([&](auto done) { files->Rename(from, to, flags, done); });
  }
  uint32_t MakeDirectory(const char* path) {
    return Run([&](auto done) { files->CreateDirectory(path, SSH2::SftpAttrib(3), done); });
  }
};

TEST_F(NamespaceTest, HandlesOfTheTopCountAsOpenFiles) {
  AddRoot("a");
  Begin();
  rlimit before;
  getrlimit(RLIMIT_NOFILE, &before);
  // Only the soft limit goes down. The hard one stays, so the old value can be set again without
  // special rights.
  const rlimit few = {64, before.rlim_max};
  setrlimit(RLIMIT_NOFILE, &few);
  std::vector<VUnknownPointer<IDirectoryHandle>> open;
  uint32_t failure = 0;
  // The bound of 100 lies above the limit of 64. If these handles used no descriptors, the loop
  // would still end, with failure at 0, and the expectation would fail.
  while (failure == 0 && open.size() < 100) {
    files->OpenDirectory("/", [&](const Status& status, auto handle) {
      failure = status.GetId();
      // The handles have to be kept, since a released one would make room for the next.
      if (handle) open.push_back(*handle);
    });
  }
  setrlimit(RLIMIT_NOFILE, &before);
  EXPECT_EQ(failure, static_cast<uint32_t>(EMFILE));
}

TEST_F(NamespaceTest, TheTopHoldsTheRootsAndNothingElse) {
  for (const char* alias : {"a", "b", "gone"}) AddRoot(alias);
  Begin();
  // A root stays in the listing below even if its folder has vanished from the disk.
  std::filesystem::remove(folder / "gone");

  OpenRequest request;
  files->CreateFile("/", request, [&](const Status&, auto handle) {
    EXPECT_EQ(dynamic_cast<IFileHandle*>(handle->Get()), nullptr);
    auto& top = dynamic_cast<IDirectoryHandle&>(**handle);
    std::string names;
    const auto list = [&] {
      return Run([&](auto done) {
        // Three roots in batches of 2: the first call gives two names and status 0, the second
        // gives the last name together with NoMoreFiles, and the third gives nothing more.
        top.GetNextEntries(2, [&](const Status& status, auto entries) {
          for (const DirectoryEntry& entry : entries) {
            names += entry.name.c_str() + std::string(" ");
            EXPECT_EQ(entry.attributes.type, SSH2::SftpFileType::Directory);
          }
          done(status);
        });
      });
    };
    EXPECT_EQ(list(), 0u);
    EXPECT_EQ(list(), msg::NoMoreFiles);
    EXPECT_EQ(list(), msg::NoMoreFiles);
    EXPECT_EQ(names, "a b gone ");
  });
  files->LStat("/", 0, [](const Status& status, auto attributes) {
    ASSERT_TRUE(status);
    EXPECT_EQ(attributes->type, SSH2::SftpFileType::Directory);
    EXPECT_EQ(attributes->permissions & 07777, 0555u);
    EXPECT_EQ(attributes->bits & attributes->validBits, 0x201u);
  });
  files->GetSpaceAvailable("/", [](const Status&, auto space) { EXPECT_GT(space->blocks, 0u); });

  const std::string before = Describe("");
  // The operations run one after another while the array is filled, so all of them are over before
  // the first result is checked.
  const uint32_t refused[] = {
      MakeDirectory("/new"),
      Write("/new", open_flag::kOpenOrCreate),
      Rename("/a", "/b/a"),
      Rename("/a", "/new"),
      Rename("/", "/a/new"),
      Run([&](auto done) { files->DeleteDirectory("/a", done); }),
      Run([&](auto done) { files->DeleteDirectory("/", done); }),
      Run([&](auto done) { files->SetStat("/", SSH2::SftpAttrib(3), done); }),
  };
  for (const uint32_t& result : refused) {
    // The difference of the addresses is the place in the list, which names the failed operation.
    // It needs the loop variable to be a reference.
    EXPECT_EQ(result, static_cast<uint32_t>(EACCES)) << &result - refused;
  }
  // The top always exists, so here the answer is that the name is taken and not that the right is
  // missing.
  EXPECT_EQ(MakeDirectory("/"), static_cast<uint32_t>(EEXIST));
  EXPECT_EQ(Describe(""), before);
}

TEST_F(NamespaceTest, FilesMayHaveToKeepTheServersTimes) {
  AddRoot("docs");
  session->config->UseServerTimestampforSFTPUploads.SetValue(true);
  Begin();
  SSH2::SftpAttrib attributes(3);
  attributes.SetModifyTime({1});
  Write("/docs/file", open_flag::kCreateNew);
  const auto before = std::filesystem::last_write_time(folder / "docs/file");
  EXPECT_EQ(Run([&](auto done) { files->SetStat("/docs/file", attributes, done); }), 0u);
  EXPECT_EQ(
      Run([&](auto done) { files->CopyFile("/docs/file", "/docs/copy", false, attributes, done); }),
      0u);
  for (const char* name : {"docs/file", "docs/copy"}) {
    // The client's time lies far before this one. The copy is made later than the file, so its
    // time may be greater and not just equal.
    EXPECT_GE(std::filesystem::last_write_time(folder / name), before) << name;
  }
}

// Relative links keep their text, and so outlive a copy of their tree or a new name of its folder.
TEST_F(NamespaceTest, LinksHoldWhatWasWritten) {
  AddRoot("docs");
  AddRoot("other");
  std::filesystem::create_directories(folder / "docs/a/b");
  std::filesystem::create_directory_symlink("a/b", folder / "docs/deep");
  // The root "other" becomes a link to "far" while Begin runs, so its real place is "far". That is
  // why the stored targets below name "far", while clients still see "/other".
  std::filesystem::rename(folder / "other", folder / "far");
  std::filesystem::create_directory_symlink("far", folder / "other");
  Begin();
  std::filesystem::remove(folder / "other");  // on disk, «..» leads to no other root
  const std::string top = folder.GetPath();
  // The text from the client, the text on disk and the text shown again. Relative targets keep
  // their spelling, while absolute ones are stored as real paths and translated back. The Latin
  // name is stored as the raw byte and shown in the client's encoding.
  const struct {
    const char *link, *target;
    std::string stored;
    const char* shown;  // to the client
  } cases[] = {
      {"/docs/a/1", "../file", "../file", "../file"},
      {"/docs/a/2", "b/.././b/", "b/.././b/", "b/.././b/"},
      {"/docs/a/latin", "caf\xED\xB3\xA9", "caf\xE9", "caf\xED\xB3\xA9"},
      {"/docs/a/3", "/docs/file", top + "/docs/file", "/docs/file"},
      {"/docs/a/4", "/other/file", top + "/far/file", "/other/file"},
      {"/docs/deep/5", "../file", "../file",
       "../file"},  // begins in «a/b», where the link really lies
      // On the server's disk this text would lead elsewhere.
      {"/docs/6", "../other/file", top + "/far/file", "/other/file"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.link);
    EXPECT_EQ(Run([&](auto done) { files->CreateLink(c.link, c.target, true, done); }), 0u);
    EXPECT_EQ(std::filesystem::read_symlink(top + c.link), c.stored);
    files->ReadLink(c.link, [&](const Status& status, auto text) {
      EXPECT_TRUE(status);
      EXPECT_STREQ(text ? text->c_str() : nullptr, c.shown);
    });
  }
  // From "/docs", one ".." reaches the top and the second would leave it.
  EXPECT_EQ(Run([&](auto done) { files->CreateLink("/docs/7", "../../x", true, done); }),
            static_cast<uint32_t>(ENOENT));

  // Clients never see the real paths of the server.
  std::filesystem::create_directory_symlink("far", folder / "other");
  // The stored path goes through the link "other" and has a needless "." in it. ReadLink still has
  // to recognise the root and show the plain virtual path.
  std::filesystem::create_symlink(top + "/other/./file", folder / "docs/old");
  std::filesystem::create_symlink(top + "/secret", folder / "docs/out");
  files->ReadLink("/docs/old", [](const Status&, auto text) { EXPECT_EQ(*text, "/other/file"); });
  // The target lies in no root, so it has no virtual name, and an error is given in place of the
  // real path.
  EXPECT_EQ(Run([&](auto done) { files->ReadLink("/docs/out", done); }),
            static_cast<uint32_t>(ENOENT));
}

// The rules for names also hold for files that exist, and for each link to such a file.
TEST_F(NamespaceTest, NobodyWritesToAFileWhoseNameIsForbidden) {
  AddRoot("docs");
  WriteTestFile(folder / "docs/old.exe", "old");
  session->config->FileExtensionsDenied.SetValue(ExtensionList(VStringArray{L"exe"}));
  Begin();
  EXPECT_EQ(Write("/docs/old.exe", open_flag::kOpenExisting), uint32_t{EACCES});
  std::filesystem::create_symlink("old.exe", folder / "docs/harmless");
  const auto link = [&](const char* target) {
    return Run(
        [&](auto done) { files->CreateLink("/docs/new.txt", target, /*symbolic=*/false, done); });
  };
  EXPECT_EQ(link("/docs/old.exe"), uint32_t{EACCES});
  EXPECT_EQ(link("/docs/harmless"), 0u);  // this links to the symbolic link itself
  // "new.txt" is now a second name of the symbolic link to "old.exe". Its own name is allowed, so
  // the rule must be applied to the file at the end of the link.
  EXPECT_EQ(Write("/docs/new.txt", open_flag::kOpenExisting), uint32_t{EACCES});
  EXPECT_EQ(ReadTestFile(folder / "docs/old.exe"), "old");
}

// The rules for names hold wherever a name is created.
TEST_F(NamespaceTest, RefusesNamesThatTheConfigurationForbids) {
  const auto create = [&](const char* path) { return Write(path, open_flag::kOpenOrCreate); };
  const auto rename = [&](const char* path) { return Rename("/docs/file.txt", path); };
  const auto copy = [&](const char* path) {
    return Run([&](auto done) {
      files->CopyFile("/docs/file.txt", path, true, SSH2::SftpAttrib(3), done);
    });
  };
  const auto link = [&](const char* path, bool symbolic) {
    return Run([&](auto done) { files->CreateLink(path, "/docs/file.txt", symbolic, done); });
  };
  const auto addName = [&](const char* path) { return link(path, false); };
  const auto linkTo = [&](const char* path) { return link(path, true); };
  const auto makeDirectory = [&](const char* path) { return MakeDirectory(path); };

  AddRoot("docs");
  session->config->InvalidFilepathCharacters.SetValue(EncodedCharacterList({L"0x3a", L"0xe9"}));
  constexpr uint32_t kCharacter = msg::RestrictedCharacter;
  // A denied extension wins over an allowed one, and case doesn't matter. Only the last extension
  // counts, so "run.exe.txt" is no "exe". It also passes although only "doc" is allowed, because a
  // list of denied extensions is set. With just an allowed list, "plain" is refused as it has no
  // extension. Directories follow the character rule alone.
  const struct {
    const char* path;
    VStringArray denied, allowed;
    uint32_t error;  // of a file or a link
    uint32_t directoryError;
  } cases[] = {
      {"/docs/a:b", {}, {}, kCharacter, kCharacter},
      {"/docs/caf\xED\xB3\xA9", {}, {}, kCharacter, kCharacter},
      {"/docs/a\nb", {}, {}, 0, 0},  // no rule forbids it
      {"/docs/run.EXE", {L"exe"}, {L"exe"}, EACCES, 0},
      {"/docs/run.exe.txt", {L"exe"}, {L"doc"}, 0, 0},
      {"/docs/run.TXT", {}, {L"txt"}, 0, 0},
      {"/docs/plain", {}, {L"txt"}, EACCES, 0},
  };
  for (const auto& [path, denied, allowed, error, directoryError] : cases) {
    session->config->FileExtensionsDenied.SetValue(ExtensionList(denied));
    session->config->FileExtensionsAllowed.SetValue(ExtensionList(allowed));
    // makeDirectory must stay last: the place in this list decides below which of the two errors
    // is expected.
    const std::function<uint32_t(const char*)> operations[] = {create,  rename, copy,
                                                               addName, linkTo, makeDirectory};
    for (const auto& operation : operations) {
      std::filesystem::remove_all(folder / "docs");
      std::filesystem::create_directory(folder / "docs");
      WriteTestFile(folder / "docs/file.txt", "text");
      // Begins anew for each operation, after the settings have changed and the folder has been
      // made again.
      Begin();
      const auto number = &operation - operations;
      EXPECT_EQ(operation(path), number < 5 ? error : directoryError) << path << number;
    }
  }
}

TEST_F(NamespaceTest, OverHttpADirectoryReplacesATree) {
  AddRoot("docs");
  Begin(Protocol::Https);
  const auto makeTree = [&](const std::string& name) {
    std::filesystem::create_directories(folder / name + "/sub");
    WriteTestFile(folder / name + "/sub/file", name);
  };
  makeTree("docs/old");
  makeTree("docs/new");
  const std::string before = Describe("docs");
  // Here the target contains the source, so clearing it away first would delete what is to be
  // moved. The next request would move a tree into itself.
  EXPECT_EQ(Rename("/docs/new/sub", "/docs/new", rename_flag::kOverwrite),
            static_cast<uint32_t>(EACCES));
  EXPECT_EQ(Rename("/docs/new", "/docs/new/sub", rename_flag::kOverwrite),
            static_cast<uint32_t>(EACCES));
  EXPECT_EQ(Rename("/docs/new", "/docs/old"), static_cast<uint32_t>(EEXIST));
  EXPECT_EQ(Describe("docs"), before);

  EXPECT_EQ(Rename("/docs/new", "/docs/old", rename_flag::kOverwrite), 0u);
  // Permission to overwrite doesn't require that there is something to replace.
  EXPECT_EQ(Rename("/docs/old", "/docs/free", rename_flag::kOverwrite), 0u);
  EXPECT_EQ(ReadTestFile(folder / "docs/free/sub/file"), "docs/new");
  // Only "free" may be left: no rest of the replaced tree and no temporary name.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder / "docs"), {}), 1);
}

// Other users may have files in a tree that is to be replaced.
TEST_F(NamespaceTest, ATreeThatTheUserMayNotDeleteIsNotReplaced) {
  AddRoot("docs");
  Begin(Protocol::Https);
  std::filesystem::create_directories(folder / "docs/new/sub");
  std::filesystem::create_directories(folder / "docs/old/kept/empty");
  chmod(folder.GetPath().c_str(), 0755);
  // The user owns these folders, but "kept" still belongs to root. So the user can't delete the
  // folder "empty" inside it, and the old tree can't be removed completely.
  for (const char* name : {"docs", "docs/new", "docs/old"}) {
    ASSERT_EQ(chown((folder / name).c_str(), 65534, 0), 0);
  }
  const auto replace = [&] { return Rename("/docs/new", "/docs/old", rename_flag::kOverwrite); };
  listedUser->uid = 65534;
  const std::string before = Describe("docs");
  EXPECT_EQ(replace(), static_cast<uint32_t>(EACCES));
  EXPECT_EQ(
      Run([&](auto done) { done(files->CopyTree("/docs/new", "/docs/old", {.replaces = true})); }),
      static_cast<uint32_t>(EACCES));
  EXPECT_EQ(Describe("docs"), before);
  // Now the user may write to "kept", but in a sticky folder only the owner may delete an entry.
  // The refusal changes from EACCES to EPERM.
  chmod((folder / "docs/old/kept").c_str(), 01777);
  EXPECT_EQ(replace(), static_cast<uint32_t>(EPERM));
  // "kept" is empty now, and the owner of the folder around it may remove it, even though it
  // belongs to root.
  std::filesystem::remove(folder / "docs/old/kept/empty");
  EXPECT_EQ(replace(), 0u);
  listedUser->uid = 0;
  EXPECT_TRUE(std::filesystem::exists(folder / "docs/old/sub"));
}

// One line for each request, however much a tree holds.
TEST_F(NamespaceTest, TheLogTellsWhoChangedWhat) {
  AddRoot("docs");
  Begin(Protocol::Ftps);
  const auto log = MakeObject<RecordingDestination>();
  GetReportRouter().AddDestination(log.Get());
  const auto take = [&] {
    std::string text;
    // The exchange empties the list, so each call returns only what was logged since the last one.
    // Lines are joined without breaks, so an extra line would show up as extra text.
    for (const auto& line : std::exchange(log->texts, {})) text += line;
    return std::regex_replace(text, std::regex(folder.GetPath() + "|^[0-9]+ |\n"), "");
  };
  const auto remove = [&](const char* path) {
    return Run([&](auto done) { files->DeleteFile(path, done); });
  };
  VString failed;
  EXPECT_EQ(MakeDirectory("/docs/a"), 0u);
  WriteTestFile(folder / "docs/a/file", "text");
  EXPECT_EQ(take(), "00007: bob created directory '/docs/a'");
  EXPECT_EQ(Rename("/docs/a", "/docs/b"), 0u);
  EXPECT_EQ(take(), "00007: bob renamed '/docs/a' --> '/docs/b'");
  EXPECT_TRUE(files->CopyTree("/docs/b", "/docs/c", {}));
  EXPECT_EQ(take(), "00007: bob copied '/docs/b' --> '/docs/c'");
  EXPECT_TRUE(files->CopyTree("/docs/b", "/docs/c", {.replaces = true}));
  EXPECT_EQ(take(), "00007: bob copied '/docs/b' --> '/docs/c'");
  EXPECT_TRUE(files->DeleteTree("/docs/c", failed));
  EXPECT_EQ(take(), "00007: bob deleted directory '/docs/c'");
  const auto link = [&](auto done) {
    files->CreateLink("/docs/b/two", "/docs/b/file", /*symbolic=*/false, done);
  };
  EXPECT_EQ(Run(link), 0u);
  EXPECT_EQ(take(), "00007: bob linked '/docs/b/two' --> '/docs/b/file'");
  EXPECT_EQ(remove("/docs/b/file"), 0u);
  EXPECT_EQ(take(), "00007: bob deleted file '/docs/b/file'");
  EXPECT_NE(remove("/docs/b/file"), 0u);
  // A request that fails leaves no line that claims a change.
  EXPECT_EQ(take(), "");
  // The router was given a plain pointer, so the destination is taken out before the test lets go
  // of it.
  GetReportRouter().RemoveDestination(log.Get());
}

TEST_F(NamespaceTest, AFailedMoveLosesNothing) {
  // This has to be another file system than that of the test's folder, so that a rename between
  // the two fails with EXDEV.
  const TemporaryFolder elsewhere("/dev/shm");
  std::filesystem::create_directory_symlink(elsewhere.GetPath(), folder / "far");
  AddRoot("far");
  AddRoot("docs");
  Begin(Protocol::Http);
  std::filesystem::create_directory(elsewhere / "tree");
  std::filesystem::create_directory(folder / "docs/tree");
  WriteTestFile(folder / "docs/tree/file", "kept");
  const std::string before = Describe("docs");
  EXPECT_EQ(Rename("/far/tree", "/docs/tree", rename_flag::kOverwrite),
            static_cast<uint32_t>(EXDEV));
  // The old tree may only be given up once the new one can take its place.
  EXPECT_EQ(Describe("docs"), before);
}

// In a sticky folder, users may only rename their own files.
TEST_F(NamespaceTest, ATreeThatTheUserMayNotRenameIsNotReplaced) {
  AddRoot("docs");
  Begin(Protocol::Https);
  std::filesystem::create_directories(folder / "docs/own/sub");
  std::filesystem::create_directories(folder / "docs/others");
  WriteTestFile(folder / "docs/others/file", "kept");
  chmod(folder.GetPath().c_str(), 0755);
  // The user may write here, but may not rename "others", which belongs to root. Its own mode lets
  // the user delete its contents, so a replacement that deleted first would lose the file before
  // it failed.
  chmod((folder / "docs").c_str(), 01777);
  chmod((folder / "docs/others").c_str(), 0777);
  ASSERT_EQ(chown((folder / "docs/own").c_str(), 65534, 0), 0);
  std::filesystem::create_directories(folder / "docs/free/tree");
  // This folder isn't sticky, so the user may take "tree" out of it, and the refusal can only come
  // from the target. "tree" is writable too, since moving a directory to another parent changes
  // its ".." entry.
  chmod((folder / "docs/free").c_str(), 0777);
  chmod((folder / "docs/free/tree").c_str(), 0777);
  const std::string before = Describe("docs");
  listedUser->uid = 65534;
  for (const char* source : {"/docs/own", "/docs/free/tree"}) {
    EXPECT_EQ(Rename(source, "/docs/others", rename_flag::kOverwrite),
              static_cast<uint32_t>(EPERM));
  }
  listedUser->uid = 0;
  EXPECT_EQ(Describe("docs"), before);

  std::filesystem::remove(folder / "docs/own/sub");
  listedUser->uid = 65534;
  // The same source now succeeds, because the target belongs to the user.
  EXPECT_EQ(Rename("/docs/free/tree", "/docs/own", rename_flag::kOverwrite), 0u);
  listedUser->uid = 0;
  EXPECT_FALSE(std::filesystem::exists(folder / "docs/free/tree"));
}

// The session's loop runs on meanwhile.
TEST_F(NamespaceTest, ANewFolderWaitsForItsParent) {
  AddRoot("docs");
  Begin();
  const auto timers = MakeObject<VTimerQueue>();
  SetProcessLoop(nullptr, timers.Get());
  int ended = 0;
  // The callback only counts, and it comes both when the parent appears and when the wait is given
  // up.
  const auto await = [&] { AwaitParentFolder(*files, "/docs/a/b/c", [&ended] { ++ended; }); };
  VFileTime now = VGetMonotonicTime();
  TestClock clock(now);
  // Time stands still between calls. The clock is moved first, because the timers are judged by
  // it.
  const auto runFor = [&](int64_t milliseconds) {
    clock.Set(now += milliseconds * kFileTimeMillisecond);
    timers->RunDueTimers();
  };
  await();
  // The wait itself creates nothing, so the parent is still missing.
  EXPECT_EQ(MakeDirectory("/docs/a/b/c"), static_cast<uint32_t>(ENOENT));
  runFor(150);
  EXPECT_EQ(ended, 0);
  std::filesystem::create_directories(folder / "docs/a/b");
  runFor(600);
  EXPECT_EQ(ended, 1);
  await();
  // The parent is there already, so the callback runs at once, without a timer.
  EXPECT_EQ(ended, 2);

  std::filesystem::remove(folder / "docs/a/b");
  await();
  // The parent never appears. After the first minute the wait still goes on, and after the second
  // it has ended.
  for (int looks = 0; looks < 2; ++looks) {
    EXPECT_EQ(ended, 2);
    runFor(60'000);
  }
  EXPECT_EQ(ended, 3);
  // The queue belongs to this test, so the process loop mustn't keep pointing to it.
  SetProcessLoop(nullptr, nullptr);
}

TEST_F(NamespaceTest, SaysWhosePermissionsAreMissing) {
  AddRoot("docs");
  AddRoot("fixed", root_right::kReadFile);
  Begin();
  std::filesystem::create_directory(folder / "docs/directory");
  // Only a right that the root lacks comes with a reason. A missing file has its error alone, and
  // so does the top, which belongs to no root.
  const struct {
    const char* path;
    uint32_t error;
    std::wstring reason;
  } cases[] = {
      {"/fixed/file", EACCES, L"Tervox virtual root permissions"},
      {"/docs/missing", ENOENT, L""},
      {"/", EACCES, L""},
  };
  for (const auto& test : cases) {
    files->DeleteFile(test.path, [&](const Status& status, const std::wstring& reason) {
      EXPECT_EQ(status.GetId(), test.error);
      EXPECT_EQ(reason, test.reason);
    });
  }
}
