/*
 * Drives the Unix file layer with real disk paths and checks what ends up on disk, which status
 * numbers come back and what is logged. Small helpers turn the callbacks into return values, where
 * 0 is success and other numbers are errno values or the server's own messages. They rely on a
 * callback having run before the operation returns, since the results go into local variables. The
 * session's configuration and its list of transferred files are shared by the steps of a test, so
 * a later count can include earlier uploads. Tests that change the effective user must start as
 * root.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <set>
#include <thread>

#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/text/Encoding.h"
#include "server/interfaces/RunAs.h"
#include "server/vfs/SftpTextFileHandle.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "server/vfs/VirtualFileSystemUnix.h"
#include "ssh/algorithms/AlgorithmMessages.h"
#include "tests/server/vfs/RenameCalls.h"
#include "tests/support/FakeSession.h"
#include "tests/support/FileSizeLimit.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/TestClock.h"

namespace fs = std::filesystem;
using Bytes = SSH2::SSHPacket::Bytes;

namespace {

constexpr uint32_t kReadWrite = file_access::kRead | file_access::kWrite;

// Collects the text of events logged during its lifetime. The router is given a plain pointer to
// it, so the destructor must take it out again before the object is gone. Other report messages
// are ignored.
struct LogRecorder : VReportMessageDestination {
  LogRecorder() { GetReportRouter().AddDestination(this); }
  ~LogRecorder() override { GetReportRouter().RemoveDestination(this); }
  void ReportMessage(const IReportMessageParams&) override {}
  void LogEvent(const VLogEvent& event) override { lines += VWideToLocale(event.GetText()) + "\n"; }

  std::string lines;
};

Bytes AsBytes(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

}  // namespace

class LocalFilesTest : public testing::Test {
 protected:
  LocalFilesTest() { CarryMessages({kVfsMessages}); }

  // ---- Operations, which return the identifier of their status. ----
  template <class... Parameters, class... Arguments>
  uint32_t Call(void (VirtualFileSystemUnix::*operation)(Parameters...),
                const Arguments&... arguments) {
    // A callback that is never called leaves this value, which can't be mistaken for the 0 of a
    // success.
    uint32_t id = UINT32_MAX;
    (local.*operation)(arguments..., [&](const Status& status) { id = status.GetId(); });
    return id;
  }
  // Returns an empty pointer on failure and leaves the status in openError, which each call
  // overwrites. It also expects that a handle comes with a success and with nothing else.
  VUnknownPointer<IFileHandle> Open(const std::string& path, uint32_t flags, uint32_t access,
                                    const SSH2::SftpAttrib& attributes = SSH2::SftpAttrib(6)) {
    VUnknownPointer<IFileHandle> opened;
    local.CreateFile(path.c_str(), {flags, access, attributes},
                     [&](const Status& status, auto file) {
                       EXPECT_EQ(status.Succeeded(), file.has_value());
                       openError = status.GetId();
                       if (file) opened = *file;
                     });
    return opened;
  }
  static uint32_t Write(IFileHandle& file, std::string_view text, uint64_t offset = 0) {
    uint32_t id = UINT32_MAX;
    file.Write(AsBytes(text), offset, [&](const Status& status) { id = status.GetId(); });
    return id;
  }
  // Returns the text, or the number of the failure.
  static std::string Read(IFileHandle& file, size_t length, uint64_t offset = 0) {
    // The buffer has the full length asked for and shrinks to the count that was read. The count
    // is only looked at after a success. Since failures become decimal text, one comparison serves
    // for both outcomes.
    std::string text(length, 0);
    file.Read({reinterpret_cast<uint8_t*>(text.data()), length}, offset,
              IFileHandle::Counting::Transfer, [&](const Status& status, auto count) {
                if (status) {
                  text.resize(*count);
                } else {
                  text = std::to_string(status.GetId());
                }
              });
    return text;
  }
  std::vector<DirectoryEntry> List(const std::string& path) {
    std::vector<DirectoryEntry> all;
    local.MakeDirectoryHandle(path.c_str(), [&](const Status&, auto directory) {
      (*directory)->Open([](const Status& status) { EXPECT_TRUE(status); });
      (*directory)->GetNextEntries(1000, [&](const Status& status, auto entries) {
        // One call has to reach the end, so the entries arrive together with NoMoreFiles. A folder
        // with more than 1000 entries would fail here.
        EXPECT_EQ(status.GetId(), msg::NoMoreFiles);
        all = std::move(entries);
      });
    });
    return all;
  }

  // A session lists its transfers only if a trigger at its end wants them.
  void ConfigureLogout() {
    // The file stays in the test's folder next to "file". With the second setting off, the tests
    // expect only complete transfers in the lists.
    WriteTestFile(folder / "config", "LogoutCommand true\nFireFileTriggersOnError no\n");
    VReportMessageParams error;
    ASSERT_TRUE(session->config->Load(VUnicodeString((folder / "config").c_str()).c_str(), error));
  }

  // The order of these members matters: path is made from folder, files from session, and local
  // from files. They are destroyed in reverse, so each one outlives those that use it.
  const TemporaryFolder folder;
  const std::string path = folder / "file";
  const VUnknownPointer<FakeSession> session = MakeObject<FakeSession>();
  const VUnknownPointer<VirtualFileSystem> files =
      MakeObject<VirtualFileSystem>(*session, VirtualFileSystem::Protocol::Sftp);
  VirtualFileSystemUnix local{*files};
  uint32_t openError = 0;
};

// ---- Transfers. ----

TEST_F(LocalFilesTest, RecordsWhatWasTransferred) {
  using namespace open_flag;
  constexpr uint32_t kReading = file_access::kReadData, kWriting = file_access::kWriteData;
  const struct {
    const char* name;
    uint32_t flags, access;
    // An empty text means that Write isn't called at all, which still counts as an upload of 0
    // bytes if the file was opened for writing data.
    const char* written;
    size_t reads;  // of 6 bytes each; the file has 10
    // This goes to Close and tells how the transfer ended; 0 is an orderly end.
    uint32_t reason;
    const char* log;
    bool isUploaded, isDownloaded;  // successfully
  } kCases[] = {
      {"nothing uploaded", kCreateTruncate, kWriting, "", 0, 0, ": 0 bytes uploaded", true, false},
      {"uploaded", kCreateTruncate, kWriting, "abc", 0, 0, ": 3 bytes uploaded", true, false},
      {"upload cut off", kCreateTruncate, kWriting, "abc", 0, EIO,
       ": 3 bytes uploaded (incomplete: Input/output error)", false, false},
      {"downloaded", kOpenExisting, kReading, "", 3, 0, ": 10 bytes downloaded", false, true},
      {"cut off after the end", kOpenExisting, kReading, "", 3, 5, ": 10 bytes downloaded", false,
       true},
      {"cut off before", kOpenExisting, kReading, "", 1, msg::FileInUse,
       ": 6 bytes downloaded (incomplete)", false, false},
      {"nothing downloaded", kOpenExisting, kReading, "", 0, 0, ": 0 bytes downloaded", false,
       true},
      {"both", kOpenExisting, kReading | kWriting, "abc", 1, 0,
       ": 3 bytes uploaded, 6 bytes downloaded", true, true},
      {"neither", kOpenExisting, file_access::kReadAttributes, "", 0, 0,
       " to query / update file attributes", false, false},
  };
  ConfigureLogout();
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    // Written anew for each case, as the ones with kCreateTruncate empty the file.
    WriteTestFile(path, "0123456789");
    session->transferredFiles = {};
    LogRecorder log;
    const auto file = Open(path, test.flags, test.access);
    ASSERT_TRUE(file);
    if (*test.written) {
      EXPECT_EQ(Write(*file, test.written), 0u);
    }
    // Reads at 0, 6 and 12 yield 6, 4 and no bytes, so three reads add up to 10 and meet the end.
    // After that, a reason for closing no longer makes the download incomplete. One read yields 6
    // of the 10 bytes, so there the same kind of reason does.
    for (size_t i = 0; i < test.reads; ++i) Read(*file, 6, i * 6);
    // The reason describes the transfer, not the closing, so Close succeeds even with EIO.
    EXPECT_TRUE(file->Close(test.reason));
    EXPECT_EQ(log.lines, "00007: bob has accessed '" + path + "'" + test.log + "\n");
    // The list was emptied for this case, so its size is 0 or 1 and compares with the bool.
    EXPECT_EQ(session->transferredFiles.GetUploadedFiles(*session->config).size(), test.isUploaded);
    EXPECT_EQ(session->transferredFiles.GetDownloadedFiles(*session->config).size(),
              test.isDownloaded);
  }
}

TEST_F(LocalFilesTest, LostDataIsNeverASuccess) {
  ConfigureLogout();
  const auto getUploads = [&] {
    return session->transferredFiles.GetUploadedFiles(*session->config).size();
  };
  {
    // The first 6 of the 10 bytes fit and stay in the file, but the write as a whole must report
    // EFBIG.
    const FileSizeLimit disk(6);
    const auto file = Open(path, open_flag::kCreateTruncate, kReadWrite);
    EXPECT_EQ(Write(*file, "0123456789"), static_cast<uint32_t>(EFBIG));
    EXPECT_EQ(ReadTestFile(path), "012345");
    EXPECT_EQ(Write(*file, "a", 10),
              static_cast<uint32_t>(EFBIG));  // else the file would have a gap
    // A later write that succeeds doesn't make up for the lost bytes: Close succeeds below, yet
    // the file isn't listed as uploaded.
    EXPECT_EQ(Write(*file, "ab"), 0u);
    EXPECT_EQ(Read(*file, 9, 6), std::to_string(msg::EndOfFile));
    EXPECT_TRUE(file->Close(0));
    EXPECT_EQ(getUploads(), 0u);
  }
  {
    // The test closes the descriptor first. So Close fails, as it does if a file server is gone.
    const auto file = Open(path, open_flag::kCreateTruncate, file_access::kWriteData);
    EXPECT_EQ(Write(*file, "ab"), 0u);
    // Each entry is named after a descriptor and links to its file. This finds the handle's
    // descriptor only while path is spelled as the kernel reports it.
    for (const auto& entry : fs::directory_iterator("/proc/self/fd")) {
      std::error_code error;
      if (fs::read_symlink(entry, error) == path) close(std::stoi(entry.path().filename()));
    }
    EXPECT_EQ(file->Close(0).GetId(), static_cast<uint32_t>(EBADF));
    EXPECT_EQ(getUploads(), 0u);
  }
  const auto upload = [&] {
    EXPECT_TRUE(Open(path, open_flag::kCreateTruncate, file_access::kWriteData)->Close(0));
  };
  upload();
  // The control case: the same configuration does list an upload that lost nothing, even an empty
  // one.
  EXPECT_EQ(getUploads(), 1u);
  session->config = std::make_shared<KovelConfig>();  // without the trigger
  session->config->FireFileTriggersOnError.SetValue(false);
  upload();
  // Still the one from before. Without a trigger that wants the list, the second upload wasn't
  // added.
  EXPECT_EQ(getUploads(), 1u);
}

TEST_F(LocalFilesTest, UploadsToDevNullMeasureTheLine) {
  // This is a device and not a regular file. For example, ftruncate fails on it with EINVAL, and
  // no such failure may reach the client.
  const auto file = Open("/dev/null", open_flag::kCreateTruncate, file_access::kWriteData);
  ASSERT_TRUE(file);
  EXPECT_EQ(Write(*file, "text"), 0u);
  EXPECT_TRUE(file->Close(0));
}

TEST_F(LocalFilesTest, AFailedUploadCutsNothingOff) {
  WriteTestFile(path, "from before");
  VUnknownPointer<IFileHandle> file;
  local.CreateFile(path.c_str(),
                   {.flags = open_flag::kCreateTruncate,
                    .access = file_access::kWriteData,
                    .keepsContent = true},
                   [&](const Status&, auto opened) { file = *opened; });
  // With keepsContent, opening hasn't emptied the file, so these two bytes replace the start of
  // the old text.
  EXPECT_EQ(Write(*file, "01"), 0u);
  WriteTestFile(path, "0123456789");  // by the client's next try, in another session
  EXPECT_EQ(Write(*file, "23", 2), 0u);
  (void)file->Close(ECONNRESET);
  // The handle itself has written up to offset 4. Cutting the file there at the failed close would
  // leave "0123" and destroy what the other session has uploaded.
  EXPECT_EQ(ReadTestFile(path), "0123456789");
}

// ---- Opening. ----

TEST_F(LocalFilesTest, HandlesDoWhatTheyWereOpenedFor) {
  using namespace open_flag;
  WriteTestFile(path, "0123");
  // Without data access, and for writing alone, nothing can be read.
  for (const uint32_t access : {file_access::kReadAttributes, file_access::kWriteData}) {
    const auto file = Open(path, kOpenExisting, access);
    EXPECT_EQ(Read(*file, 4), std::to_string(EBADF));
    file->Hash("md5", 0, 0, [](const Status& status, auto) {
      EXPECT_EQ(status.GetId(), static_cast<uint32_t>(EBADF));
    });
  }
  EXPECT_EQ(Write(*Open(path, kOpenExisting, file_access::kReadData), "x"),
            static_cast<uint32_t>(EBADF));
  // The write asks for offset 0, but a handle with append access alone adds to the end: "0123"
  // becomes "012345".
  EXPECT_EQ(Write(*Open(path, kOpenExisting, file_access::kAppendData), "45"), 0u);
  EXPECT_EQ(ReadTestFile(path), "012345");

  EXPECT_FALSE(Open(path, kCreateNew, file_access::kWrite));
  EXPECT_EQ(openError, static_cast<uint32_t>(EEXIST));
  // The caller has followed the links of the path. These have appeared since.
  fs::create_symlink(folder / "new", folder / "link");
  fs::create_directory_symlink(folder.GetPath(), folder / "here");
  // The links stand in the last place of a path and in the middle of one, in front of a missing
  // and of an existing file. Each must be refused, as following one would lead away from the path
  // that was checked.
  for (const char* name : {"link", "here/new", "here/file"}) {
    EXPECT_FALSE(Open(folder / name, kOpenOrCreate, file_access::kWrite)) << name;
    EXPECT_EQ(openError, static_cast<uint32_t>(ELOOP)) << name;
  }
  SSH2::SftpAttrib emptied(3);
  // A size of 0 would empty the file behind the link, so changing attributes by path must refuse
  // links as well.
  emptied.SetSize(0);
  EXPECT_EQ(Call(&VirtualFileSystemUnix::SetStat, (folder / "here/file").c_str(), emptied),
            static_cast<uint32_t>(ELOOP));
  EXPECT_FALSE(fs::exists(folder / "new"));
}

TEST_F(LocalFilesTest, NewFilesGetTheirPermissions) {
  const mode_t mask = umask(027);
  // Version 6 gets the permissions it asks for without the set-ID bits: 06666 becomes 0666,
  // although the option to ignore them is on. For version 3 the umask applies: 0666 without 027 is
  // 0640. If the option is on there, the 0600 asked for is dropped and 0666 takes its place, which
  // gives 0640 again.
  const struct {
    uint32_t version;
    bool ignores;
    mode_t asked, expected;
  } kCases[] = {
      {6, true, 06666, 0666},  // whatever the umask
      {3, false, 0666, 0640},
      {3, true, 0600, 0640},
  };
  for (const auto& test : kCases) {
    session->config->SFTPIgnoreCreatePermissions.SetValue(test.ignores);
    SSH2::SftpAttrib attributes(test.version);
    attributes.SetPermissions(test.asked);
    const auto file = Open(path, open_flag::kCreateNew, file_access::kWrite, attributes);
    file->Stat(0, [&](const Status&, auto found) {
      EXPECT_EQ(found->permissions & 07777, test.expected) << test.version << test.ignores;
    });
    // The next case opens with kCreateNew, which needs the name to be free.
    unlink(path.c_str());
  }
  SSH2::SftpAttrib attributes(3);
  attributes.SetPermissions(0700);
  // The option is still on from the last case, so the 0700 isn't used: 0777 without 027 is 0750.
  EXPECT_EQ(Call(&VirtualFileSystemUnix::CreateDirectory, path.c_str(), attributes), 0u);
  EXPECT_EQ(fs::status(path).permissions(), fs::perms(0750));
  // umask returns the mask it replaces. So this restores the old one and also shows that no
  // operation has left a changed mask behind.
  EXPECT_EQ(umask(mask), 027u);
}

// Switches only the effective user. The way back works because the process keeps root as its real
// user, so these tests need to be run as root.
struct OtherUser : FakeUser {
  bool ImpersonateRaw() override { return seteuid(uid) == 0; }
  bool RevertRaw() override { return seteuid(0) == 0; }
};

TEST_F(LocalFilesTest, WritesAsTheUserWhoOpened) {
  const auto user = MakeObject<OtherUser>();
  user->uid = 65534;
  WriteTestFile(path, "0123");
  // The other user must be able to pass through the folder to reach the file. The file is open to
  // everyone and has the set-user-ID bit, which serves as a detector below.
  chmod(folder.GetPath().c_str(), 0755);
  chmod(path.c_str(), 04777);

  VUnknownPointer<IFileHandle> file;
  RunAsUser(*user, [&] { file = Open(path, open_flag::kOpenExisting, kReadWrite); });
  ASSERT_TRUE(file);
  // This runs outside RunAsUser, so the handle itself has to switch to the user who opened it and
  // then back to root, which the next line checks.
  EXPECT_EQ(Write(*file, "x"), 0u);
  EXPECT_EQ(geteuid(), 0u);
  // If a user writes to a program, the system clears its set-user-ID bit. Root's writes keep it.
  EXPECT_EQ(fs::status(path).permissions(), fs::perms(0777));

  SSH2::SftpAttrib attributes(6);
  // The file belongs to root, so a change of its mode as the other user ends with EPERM. As root
  // it would succeed.
  attributes.SetPermissions(0700);
  file->SetStat(attributes, [](const Status& status) {
    EXPECT_EQ(status.GetId(), static_cast<uint32_t>(EPERM));
    EXPECT_EQ(geteuid(), 0u);
  });
}

TEST_F(LocalFilesTest, ClientsChangeWhatTheyMay) {
  WriteTestFile(path, "0123");
  const auto getSize = [&] { return fs::file_size(path); };
  const auto before = fs::last_write_time(path);
  SSH2::SftpAttrib attributes(3);
  attributes.SetModifyTime({1});

  session->config->UseServerTimestampforSFTPUploads.SetValue(true);
  const auto file = Open(path, open_flag::kOpenExisting, kReadWrite);
  // The client is told that its change succeeded, but with the option on the file keeps the
  // server's time.
  file->SetStat(attributes, [](const Status& status) { EXPECT_TRUE(status); });
  EXPECT_EQ(fs::last_write_time(path), before);

  attributes.SetSize(1);
  // The ban belongs to this handle. The same attributes, set by path further down, do cut the file
  // from 4 bytes to 1.
  file->ForbidAttributeChanges();
  file->SetStat(attributes, [](const Status& status) {
    EXPECT_EQ(status.GetId(), static_cast<uint32_t>(EACCES));
  });
  EXPECT_EQ(getSize(), 4u);
  EXPECT_EQ(Call(&VirtualFileSystemUnix::SetStat, path.c_str(), attributes), 0u);
  EXPECT_EQ(getSize(), 1u);
}

// ---- Names. ----

TEST_F(LocalFilesTest, EveryNameOnDiskCanBeUsed) {
  // A mixture of valid UTF-8 and byte sequences that aren't, so the names in a listing must be
  // encoded in a way that leads back to the same bytes. The last one has 255 bytes, the longest
  // name that Linux file systems commonly allow.
  const std::set<std::string> kNames = {
      "plain",        " a b ",    "line\nfeed", "back\\slash",
      "\xE5\x90\x8D", "caf\xE9",  "\xFF\xFE",   "\xED\xB2\x80",
      "\xC3",         "\xC0\xAF", "~$HOME;*",   std::string(255, 'x'),
  };
  // Each file contains its own name, so whatever is opened by a listed name can tell which file it
  // really is.
  for (const std::string& name : kNames) WriteTestFile(folder / name, name);

  size_t found = 0;
  for (const DirectoryEntry& entry : List(folder.GetPath())) {
    if (entry.name == "." || entry.name == "..") continue;
    ++found;
    const VString from = VString((folder / "").c_str()) + entry.name;
    const auto file = Open(from.c_str(), open_flag::kOpenExisting, file_access::kReadData);
    ASSERT_TRUE(file) << entry.name;
    // The 300 bytes are more than the longest name, so the whole content is compared.
    EXPECT_TRUE(kNames.contains(Read(*file, 300))) << entry.name;
    const VString to = VString((folder / "moved").c_str());
    // Going there and back uses the listed name as the source and as the target of a rename.
    EXPECT_EQ(Call(&VirtualFileSystemUnix::Rename, from, to, 0u), 0u);
    EXPECT_EQ(Call(&VirtualFileSystemUnix::Rename, to, from, 0u), 0u);
    EXPECT_EQ(Call(&VirtualFileSystemUnix::DeleteFile, from), 0u);
  }
  // Both checks are needed: the count shows that no name was left out of the listing, the empty
  // folder that each name led to its own file.
  EXPECT_EQ(found, kNames.size());
  EXPECT_TRUE(fs::is_empty(folder.GetPath()));

  // These can't be encoded: half a surrogate pair, an overlong "/", escaped bytes that make a
  // character.
  for (const char* name : {"\xED\xA0\x80", "..\xC0\xAF..", "\xED\xB3\x83\xED\xB2\xA9"}) {
    EXPECT_FALSE(Open(folder / name, open_flag::kCreateNew, file_access::kWrite));
    EXPECT_EQ(openError, msg::NoUnicodeMapping);
  }
  EXPECT_TRUE(fs::is_empty(folder.GetPath()));
}

TEST_F(LocalFilesTest, RenamesOntoNewAndUsedNames) {
  // Without a flag, a taken name gives EEXIST, even if it is a dangling link or the source itself.
  // With kNative the rename replaces the dangling link and not what it points to. A file never
  // replaces a folder, whatever the flag.
  const struct {
    const char* from;
    const char* to;
    uint32_t flags, error;
  } kCases[] = {
      {"file", "new", 0, 0},
      {"folder", "new", 0, 0},
      {"dangling", "new", 0, 0},
      {"file", "used", 0, EEXIST},
      {"folder", "used", 0, EEXIST},
      {"file", "dangling", 0, EEXIST},
      {"file", "file", 0, EEXIST},
      {"missing", "new", 0, ENOENT},
      {"file", "used", rename_flag::kOverwrite, 0},
      {"file", "dangling", rename_flag::kNative, 0},
      {"file", "folder", rename_flag::kOverwrite, EISDIR},
  };
  for (const int way : {0, 1, 2}) {  // by one call, by a hard link, after a look at the new name
    // For ways 1 and 2 the single call is switched off, and the option below then chooses between
    // the two substitutes. The same table must hold for all three.
    rename_calls::isUnsupported = way > 0;
    session->config->UseRenameSystemCall.SetValue(way == 2);
    for (const auto& test : kCases) {
      SCOPED_TRACE(std::string(test.from) + " -> " + test.to);
      const TemporaryFolder place;
      WriteTestFile(place / "file", "source");
      WriteTestFile(place / "used", "target");
      fs::create_directory(place / "folder");
      fs::create_symlink("nowhere", place / "dangling");
      EXPECT_EQ(Call(&VirtualFileSystemUnix::Rename, (place / test.from).c_str(),
                     (place / test.to).c_str(), test.flags),
                test.error);
      const bool isMoved = test.error == 0;
      // "missing" never existed, so its absence says nothing about a move.
      if (test.error != ENOENT) {
        EXPECT_EQ(fs::exists(fs::symlink_status(place / test.from)), !isMoved);
      }
      // symlink_status looks at the link itself. A moved dangling link would count as missing if
      // it were followed.
      EXPECT_EQ(fs::exists(fs::symlink_status(place / "new")),
                isMoved && strcmp(test.to, "new") == 0);
      if (!isMoved) {
        EXPECT_EQ(ReadTestFile(place / "used"), "target");
      }
    }
  }
  // The switch is global and would otherwise affect the tests that run after this one.
  rename_calls::isUnsupported = false;
}

TEST_F(LocalFilesTest, CopiesNeverLoseTheSource) {
  const std::string copy = folder / "copy", linked = folder / "linked", hard = folder / "hard",
                    dangling = folder / "dangling";
  // No root was added, so the whole disk must be open after this.
  files->SetupConfiguredRoots([](const Status&, const Status&) {});
  ASSERT_TRUE(files->IsUnrestricted());
  WriteTestFile(path, "source");
  fs::create_symlink(path, linked);
  fs::create_hard_link(path, hard);
  fs::create_symlink(folder / "outside", dangling);
  SSH2::SftpAttrib attributes(6);
  attributes.SetPermissions(0604);
  const auto copyTo = [&](const std::string& target, bool overwrite) {
    return local.CopyFile(path.c_str(), target.c_str(), overwrite, attributes).GetId();
  };

  // Three ways to name the source: its own path, a symbolic link and a second hard link. Emptying
  // the target before noticing this would destroy the source, so overwriting is refused with
  // EACCES.
  for (const std::string& itself : {path, linked, hard}) {
    EXPECT_EQ(copyTo(itself, true), static_cast<uint32_t>(EACCES)) << itself;
    EXPECT_EQ(copyTo(itself, false), static_cast<uint32_t>(EEXIST)) << itself;
  }
  EXPECT_EQ(ReadTestFile(path), "source");

  // Overwriting must not follow the link and create the file that it points to.
  EXPECT_NE(copyTo(dangling, true), 0u);
  EXPECT_FALSE(fs::exists(folder / "outside"));

  // The old text is longer than "source", so a copy that didn't cut the file would leave a rest of
  // it behind.
  WriteTestFile(copy, "longer than the source");
  EXPECT_EQ(copyTo(copy, false), static_cast<uint32_t>(EEXIST));
  EXPECT_EQ(copyTo(copy, true), 0u);
  EXPECT_EQ(ReadTestFile(copy), "source");
  EXPECT_EQ(fs::status(copy).permissions(), fs::perms(0604));

  // Only 3 of the 6 bytes fit. A short copy must be reported as a failure. The limit ends with the
  // scope.
  const FileSizeLimit disk(3);
  EXPECT_EQ(copyTo(folder / "cut", false), static_cast<uint32_t>(EFBIG));
}

TEST_F(LocalFilesTest, FollowsAndShowsLinks) {
  const std::string target = "caf\xE9 \xE5\x90\x8D", link = folder / "link";
  WriteTestFile(folder / target, "0123");
  ASSERT_EQ(symlink(target.c_str(), link.c_str()), 0);

  VString text;
  local.ReadLink(link.c_str(), [&](const Status&, auto found) { text = *found; });
  // The text that ReadLink gave goes straight into a new link, which must hold the same bytes as
  // the first, although they aren't valid UTF-8.
  EXPECT_EQ(Call(&VirtualFileSystemUnix::CreateLink, (folder / "again").c_str(), text, true), 0u);
  EXPECT_EQ(fs::read_symlink(folder / "again"), target);

  local.LStat(link.c_str(), 0, [](const Status&, auto found) {
    EXPECT_EQ(found->type, SSH2::SftpFileType::SymbolicLink);
  });
  // The slash asks for a directory, but the link leads to a file.
  local.Realpath((link + "/").c_str(), [&](const Status& status, auto) {
    EXPECT_EQ(status.GetId(), static_cast<uint32_t>(ENOTDIR));
  });
  local.Realpath((folder / "./link").c_str(), [&](const Status&, auto found) {
    EXPECT_EQ(found->path, VString((folder / "").c_str()) + text);
    // The size of the target's contents, "0123", and not of the link's text.
    EXPECT_EQ(found->attributes.size, 4u);
  });
}

// ---- Contents. ----

TEST_F(LocalFilesTest, HashesRangesOfAnyLength) {
  std::string contents(50'000'000, 'x');  // many thousand blocks
  // The changing bytes make the blocks differ from each other, so one that is skipped, repeated or
  // out of order changes the digest.
  for (size_t i = 0; i < contents.size(); i += 997) contents[i] = static_cast<char>(i);
  WriteTestFile(path, contents);
  const auto file = Open(path, open_flag::kOpenExisting, file_access::kReadData);

  // A length of 0 means up to the end, so with 5 bytes left, lengths 0 and 5 give the same digest.
  // Length 6 reaches past the end and is an error, not a shorter digest. So is a start right at
  // the end, even with length 0.
  const struct {
    const char* algorithm;
    uint64_t offset, length;
    uint32_t error;
  } kCases[] = {
      {"md5", 0, 0, 0},
      {"sha256", 123, 40'000, 0},
      {"sha1", contents.size() - 5, 0, 0},
      {"sha1", contents.size() - 5, 5, 0},
      {"sha1", contents.size() - 5, 6, msg::EndOfFile},
      {"sha1", contents.size(), 0, msg::EndOfFile},
      {"crc", 0, 0, msg::AlgorithmNotSupported},
  };
  for (const auto& test : kCases) {
    file->Hash(test.algorithm, test.offset, test.length, [&](const Status& status, auto digest) {
      EXPECT_EQ(status.GetId(), test.error);
      if (!status) return;
      const size_t length = test.length ? test.length : contents.size() - test.offset;
      uint8_t expected[64];
      size_t size = sizeof expected;
      ComputeDigest(&contents[test.offset], length, test.algorithm, expected, &size);
      EXPECT_EQ(*digest, std::vector<uint8_t>(expected, expected + size)) << test.algorithm;
    });
  }
  LogRecorder log;
  EXPECT_TRUE(file->Close(0));
  // The file was read for the hashes, but nothing went to the client as a transfer.
  EXPECT_NE(log.lines.find(": 0 bytes downloaded"), std::string::npos) << log.lines;
}

TEST_F(LocalFilesTest, TextModeIgnoresOffsets) {
  const auto file = Open(path, open_flag::kCreateTruncate | open_flag::kTextMode, kReadWrite);
  // In text mode the three writes follow each other in the order of the calls, whatever their
  // offsets of 99, 0 and 7 say.
  EXPECT_EQ(Write(*file, "ab\n", 99), 0u);
  EXPECT_EQ(Write(*file, "cd\r\n", 0), 0u);
  EXPECT_EQ(Write(*file, std::string(5000, 'x') + "\nend\n", 7), 0u);

  auto& text = dynamic_cast<SftpTextFileHandle&>(*file);
  const struct {
    uint64_t line;
    const char* expected;
  } kLines[] = {{0, "ab\n"}, {1, "cd\r"}, {3, "end"}, {2, "xxx"}};
  for (const auto& [line, expected] : kLines) {
    EXPECT_TRUE(text.TextSeek(line));
    EXPECT_EQ(Read(*file, 3, 1), expected);
  }
  EXPECT_EQ(text.TextSeek(5).GetId(), msg::EndOfFile);
  EXPECT_EQ(Read(*file, 3), "xxx");  // the position has stayed
  EXPECT_TRUE(text.TextSeek(4));
  EXPECT_EQ(Read(*file, 3), std::to_string(msg::EndOfFile));
  // Text that is written behind the end is read next.
  EXPECT_TRUE(text.TextSeek(3));
  EXPECT_EQ(Read(*file, 100), "end\n");
  EXPECT_EQ(Write(*file, "!"), 0u);
  // The lines with their ends, "ab", "cd", the 5000 characters and "end", and then the "!".
  EXPECT_EQ(fs::file_size(path), 3u + 4 + 5001 + 4 + 1);
}
