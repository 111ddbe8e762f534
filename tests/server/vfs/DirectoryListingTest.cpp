#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <thread>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "server/vfs/ListingLine.h"
#include "server/vfs/VirtualFileSystem.h"
#include "server/vfs/VirtualFileSystemUnix.h"
#include "tests/support/FakeSession.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/TestClock.h"

using namespace SSH2;

TEST(DirectoryListingTest, EntriesComeInBatches) {
  const TemporaryFolder folder;
  for (int i = 0; i < 118; ++i) WriteTestFile(folder / std::to_string(i), "");
  const auto session = MakeObject<FakeSession>();
  const auto files = MakeObject<VirtualFileSystem>(*session, VirtualFileSystem::Protocol::Sftp);
  VirtualFileSystemUnix local(*files);
  const auto open = [&](const std::string& path, uint32_t expected) {
    VUnknownPointer<IDirectoryHandle> directory;
    local.MakeDirectoryHandle(path.c_str(),
                              [&](const Status&, auto made) { directory = std::move(*made); });
    directory->Open([&](const Status& status) { EXPECT_EQ(status.GetId(), expected); });
    return directory;
  };
  const auto read = [](IDirectoryHandle& directory, size_t count) {
    std::pair<uint32_t, size_t> result;
    directory.GetNextEntries(count, [&](const Status& status, const auto& entries) {
      result = {status.GetId(), entries.size()};
    });
    return result;
  };
  using Result = std::pair<uint32_t, size_t>;

  const auto directory = open(folder.GetPath(), 0);
  EXPECT_EQ(read(*directory, 0), Result(0, 50));
  EXPECT_EQ(read(*directory, 70), Result(0, 70));
  EXPECT_EQ(read(*directory, 0), Result(msg::NoMoreFiles, 0));
  directory->Open([](const Status& status) { EXPECT_TRUE(status); });
  EXPECT_EQ(read(*directory, 200), Result(msg::NoMoreFiles, 120));

  directory->Stat(
      0, [](const Status&, auto found) { EXPECT_EQ(found->type, SftpFileType::Directory); });
  SftpAttrib attributes(3);
  attributes.SetPermissions(0711);
  directory->SetStat(attributes, [](const Status& status) { EXPECT_TRUE(status); });
  EXPECT_EQ(std::filesystem::status(folder.GetPath()).permissions(), std::filesystem::perms(0711));

  EXPECT_EQ(read(*open(folder / "missing", ENOENT), 0), Result(ENOENT, 0));
}

TEST(DirectoryListingTest, LongNamesAreForPeople) {
  constexpr time_t kNow = 1'704'466'800;  // 2024-01-05 15:00 UTC
  const TestClock clock(VTimeToFileTime(kNow));
  setenv("TZ", "UTC", 1);
  tzset();
  SftpAttrib file(6);
  file.SetSize(1234);
  file.SetPermissions(0100644);
  file.SetModifyTime({kNow - 4500});
  file.flags |= sftp_attr::kOwnerGroup;
  file.owner = L"alice@localhost";
  file.group = L"users@localhost";
  const auto format = [&](uint32_t options) {
    return FormatListingLine(L"notes.txt", file, options);
  };

  EXPECT_EQ(format(3), L"-rw-r--r--    1 alice    users        1234 Jan 05 13:45 notes.txt");
  EXPECT_EQ(format(6), L"    1234 Jan 05, 2024 13:45 notes.txt");
  file.group = L"domain users@localhost";
  EXPECT_EQ(format(1), L"-rw-r--r--    1 alice    domain_users     1234 Jan 05 13:45 notes.txt");
  file.SetModifyTime({kNow - 200 * 86400});
  EXPECT_EQ(format(2), L"    1234 Jun 19  2023 notes.txt");
  file.SetModifyTime({kNow + 86400});
  EXPECT_EQ(format(0), L"    1234 Jan 06 15:00 notes.txt");

  SftpAttrib directory(3);
  directory.SetPermissions(0040750);
  EXPECT_EQ(FormatListingLine(L"d", directory, 3),
            L"drwxr-x---    1 nobody   nobody          0                    d/");
  directory.permissions = 0140001;
  EXPECT_EQ(FormatListingLine(L"d", directory, 1).Left(10), L"=--------x");
}
