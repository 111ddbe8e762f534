/*
 * Checks how the attributes in SFTP records meet the local system: times against file times,
 * account names against ids, and whole records against real files. A record is filled in,
 * ToSecurityAttributes translates its names of accounts to ids, and ApplyToFile changes a file by
 * path or by descriptor. The result is read back from the file. One test gives a file to another
 * account, so it needs root.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <pwd.h>
#include <unistd.h>

#include "Library/VUtils/messages/LastError.h"
#include "ssh/sftp/SftpAttrib.h"
#include "ssh/sftp/SftpMessages.h"
#include "tests/support/TemporaryFolder.h"

using namespace SSH2;

// Replaces the C library's function. Like some directory services, it also knows the account «ann»
// as «ann@corp.example».
extern "C" passwd* getpwnam(const char* name) {
  // Static, because the caller gets a pointer into them; each call overwrites the last answer.
  // getpwnam_r isn't replaced, so this doesn't call itself. Without the suffix, find gives npos
  // and the whole name is looked up.
  static passwd entry;
  static char texts[4096];
  passwd* found = nullptr;
  const std::string own = std::string(name).substr(0, std::string(name).find("@corp.example"));
  errno = getpwnam_r(own.c_str(), &entry, texts, sizeof texts, &found);
  return found;
}

TEST(SftpAttribFileTest, TimesKeepTheirFractionBefore1970) {
  // In units of 100 ns, 1970 begins at 116'444'736'000'000'000, so this is 0.3 seconds earlier.
  // The seconds round down to -1, and the fraction stays positive at 0.7.
  constexpr VFileTime kBefore = 116'444'735'997'000'000;
  const SftpAttribTime time = SftpAttribTime::FromFileTime(kBefore);
  EXPECT_EQ(time, (SftpAttribTime{-1, 700'000'000}));
  EXPECT_EQ(time.ToFileTime(), kBefore);
}

TEST(SftpAttribFileTest, AccountsHaveNamesAndComeBack) {
  const uint32_t nobody = getpwnam("nobody")->pw_uid;
  // Ids without an account travel as numbers before @{UID}. They are written signed, so 0xFFFFFFF0
  // becomes -16, and that must read back as the same id.
  const struct {
    uint32_t id;
    const wchar_t *name, *local;
  } kAccounts[] = {
      {0, L"root@localhost", L"root"},
      {nobody, L"ANONYMOUS@", L"nobody"},
      {0x7FFFFFF0, L"2147483632@{UID}", L"2147483632@{UID}"},
      {0xFFFFFFF0, L"-16@{UID}", L"-16@{UID}"},
  };
  for (const auto& account : kAccounts) {
    EXPECT_EQ(SftpNameFromId(account.id, false), account.name);
    EXPECT_EQ(SftpLocalName(account.name), account.local);
    uint32_t id;
    EXPECT_TRUE(SftpIdFromName(account.name, &id, false)) << account.id;
    EXPECT_EQ(id, account.id);
  }

  // Only what follows the last @ is the domain.
  EXPECT_EQ(SftpLocalName(L"ann@corp.example@localhost"), L"ann@corp.example");

  char host[256];
  ASSERT_EQ(gethostname(host, sizeof host), 0);
  VUnicodeString here(host);
  here.MakeUpper();
  // The empty name succeeds with UINT32_MAX, the value with which chown leaves an owner alone. The
  // domain may also be this host's name, in either case. 4294967296 is one past the range and
  // would wrap to 0.
  const struct {
    VUnicodeString name;
    uint32_t error, id;
  } kNames[] = {
      {L"", 0, UINT32_MAX},
      {L"root@LOCALHOST", 0, 0},
      {L"root@" + here, 0, 0},
      {L"root@corp.example@localhost", 0, 0},
      {L"7@{GID}", 0, 7},
      {L"root", msg::SftpNameNotTranslatable, UINT32_MAX},
      {L"root@elsewhere", msg::SftpUserUnknown, UINT32_MAX},
      {L"no such@localhost", msg::SftpUserUnknown, UINT32_MAX},
      {L"OWNER@", msg::SftpNameMalformed, UINT32_MAX},
      // Never an id by accident: 0 would be root.
      {L"x@{UID}", msg::SftpNameNotTranslatable, UINT32_MAX},
      {L"@{UID}", msg::SftpNameNotTranslatable, UINT32_MAX},
      {L"4294967296@{UID}", msg::SftpNameNotTranslatable, UINT32_MAX},
  };
  for (const auto& [name, error, expected] : kNames) {
    // Starts as neither 0 nor UINT32_MAX, so a call that doesn't write it is noticed.
    uint32_t id = 1;
    const bool isKnown = SftpIdFromName(name, &id, false);
    EXPECT_EQ(isKnown, error == 0) << name;
    if (!isKnown) {
      EXPECT_EQ(static_cast<uint32_t>(VGetLastError()), error) << name;
    }
    EXPECT_EQ(id, expected) << name;
  }
}

TEST(SftpAttribFileTest, ChangesFilesByDescriptorAndByName) {
  const TemporaryFolder folder;
  const std::string path = folder / "file";
  for (const bool byName : {false, true}) {
    WriteTestFile(path, "0123456789");
    chmod(path.c_str(), 0600);
    // Open in both rounds, so that a change made by name is also read back through the descriptor.
    const int fd = open(path.c_str(), O_RDWR);
    struct stat before;
    fstat(fd, &before);

    SftpAttrib record(6);
    record.SetSize(4);
    record.SetModifyTime({1'000'000'000});
    record.SetPermissions(0755);
    record.flags |= sftp_attr::kOwnerGroup;
    record.owner = L"7@{UID}";
    // Finds the id for the owner's name, which ApplyToFile then needs. The group's name is empty,
    // so the file keeps its group.
    ASSERT_TRUE(record.ToSecurityAttributes());
    EXPECT_TRUE(byName ? record.ApplyToFile(path.c_str()) : record.ApplyToFile(fd));

    SftpAttrib after(6);
    ASSERT_TRUE(after.FromFileDescriptor(fd));
    close(fd);
    // The next round needs a new file, as this one now belongs to another account.
    unlink(path.c_str());
    EXPECT_EQ(after.flags, 0xA4ADu);
    EXPECT_EQ(after.size, 4u);
    EXPECT_EQ(after.permissions, 0100755u);
    EXPECT_EQ(after.type, SftpFileType::Regular);
    // Wasn't asked for, so it must be what it was.
    EXPECT_EQ(after.accessTime.seconds, before.st_atime);
    EXPECT_EQ(after.modifyTime.seconds, 1'000'000'000);
    EXPECT_EQ(after.owner, SftpNameFromId(7, false));
    EXPECT_EQ(after.group, L"root@localhost");
    EXPECT_EQ(after.linkCount, 1u);
  }
}

// A folder's special bits limit who may delete in it, and pass on its group. A file's would make
// programs run as its owner or group.
TEST(SftpAttribFileTest, OnlyFoldersGetTheSpecialBits) {
  const TemporaryFolder folder;
  WriteTestFile(folder / "file", "");
  std::filesystem::create_directory(folder / "folder");
  for (const bool byName : {false, true}) {
    for (const uint32_t version : {3, 6}) {
      // Of 03775 a folder keeps the sticky and set-group-ID bits; of 07775 a file loses these and
      // the set-user-ID bit.
      for (const auto& [name, asked, expected] :
           std::initializer_list<std::tuple<const char*, uint32_t, uint32_t>>{
               {"folder", 0043775, 03775},
               {"folder", 0040750, 0750},
               {"file", 0107775, 0775},
               {"file", 0100640, 0640}}) {
        SCOPED_TRACE(name);
        const std::string path = folder / name;
        SftpAttrib record(version);
        record.SetPermissions(asked);
        // Clears what the last round left, special bits included, so that each result comes from
        // this call.
        chmod(path.c_str(), 0600);
        // Read-only, since a folder can't be opened for writing.
        const int fd = open(path.c_str(), O_RDONLY);
        const bool isApplied = byName ? record.ApplyToFile(path.c_str()) : record.ApplyToFile(fd);
        close(fd);
        EXPECT_TRUE(isApplied);
        EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(expected));
      }
    }
  }
}

TEST(SftpAttribFileTest, TellsOfEveryFailure) {
  const TemporaryFolder folder;
  const std::string path = folder / "file";
  WriteTestFile(path, "0123456789");
  const int fd = open(path.c_str(), O_RDONLY);  // can't be cut, only chmod works
  const auto getMode = [&] {
    struct stat status;
    fstat(fd, &status);
    return status.st_mode & 0777;
  };

  SftpAttrib record(3);
  record.SetSize(4);
  record.SetPermissions(0640);
  EXPECT_FALSE(record.ApplyToFile(fd));
  EXPECT_EQ(VGetLastError(), EINVAL);
  EXPECT_EQ(getMode(), 0640u);  // up to version 4, the other attributes are still set

  // In version 6 the size fails as before, but now nothing after it is done: 0600 must not be set.
  record.version = 6;
  record.SetPermissions(0600);
  EXPECT_FALSE(record.ApplyToFile(fd));
  EXPECT_EQ(getMode(), 0640u);

  // The ACL is refused before anything changes, so the permissions in the same record aren't set
  // either.
  record.flags = sftp_attr::kPermissions | sftp_attr::kAcl;
  EXPECT_FALSE(record.ApplyToFile(fd));
  EXPECT_EQ(static_cast<uint32_t>(VGetLastError()), msg::SftpOperationUnsupported);
  EXPECT_EQ(getMode(), 0640u);
  close(fd);

  VStringArray unknown;
  record.flags = sftp_attr::kOwnerGroup;
  record.owner = L"ann@elsewhere";
  record.group = L"root@localhost";
  // Goes on past the unknown owner: that name is collected, and the group still becomes id 0.
  EXPECT_FALSE(record.ToSecurityAttributes(&unknown));
  EXPECT_EQ(unknown, VStringArray({L"ann@elsewhere"}));
  EXPECT_EQ(record.security.GetGroup(), 0u);
}
