/*
 * Runs directory and file functions on temporary folders, with names that aren't valid UTF-8,
 * symbolic links and missing parts. Wide and narrow paths lead to the same files, so what is made
 * through one form can be checked through the other. Depending on the function, the reason for a
 * failure is found in VGetLastError, the return value or a message object.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <set>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/system/DirectoryTree.h"
#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VDirectoryIterator.h"
#include "Library/VUtils/system/VFileInformation.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/system/VVolumeIterator.h"
#include "Library/VUtils/text/Encoding.h"
#include "tests/support/TemporaryFolder.h"

// Wide paths keep bytes that the locale can't decode.
TEST(Directories, Latin1NamesSurvive) {
  const TemporaryFolder folder;
  const VUnicodeString top = VFileNameFromNative(folder / "caf\xE9");
  ASSERT_TRUE(VCreateDirectory(top.c_str()));
  WriteTestFile(folder / "caf\xE9/na\xEFve", "text");

  VDirectoryIterator iterator;
  ASSERT_EQ(iterator.Open(top.c_str()), 0);
  VUnicodeString name;
  // The entries "." and ".." are directories, so the loop goes on until it has the one file.
  do {
    ASSERT_TRUE(iterator.Next(name));
  } while (iterator.IsDirectory());
  const VUnicodeString from = VCombinePath(top, name);
  const VUnicodeString to = VCombinePath(top, VFileNameFromNative("\xFC"
                                                                  "ber"));
  EXPECT_EQ(VFileStatus(from.c_str()).GetSize(), 4u);
  EXPECT_TRUE(VMoveFile(from.c_str(), to.c_str()));
  EXPECT_EQ(ReadTestFile(folder / "caf\xE9/\xFC"
                                  "ber"),
            "text");

  VReportMessageParams error;
  VUnicodeString real;
  // Byte 0xE9 appears in the wide name as 0xDCE9, so this leads back to `top`.
  EXPECT_TRUE(VGetRealPath(VCombinePath(top, L"../caf\xDCE9").c_str(), real, error));
  EXPECT_EQ(real, top);
  const VUnicodeString missing = VCombinePath(top, L"missing");
  EXPECT_FALSE(VGetRealPath(VCombinePath(missing, L"x").c_str(), real, error));
  EXPECT_TRUE(error == ENOENT);
  // With the last argument set, a missing path succeeds too, and the result ends at the first part
  // that doesn't exist: "missing", without the "x" below it.
  EXPECT_TRUE(VGetRealPath(VCombinePath(missing, L"x").c_str(), real, error, true));
  EXPECT_EQ(real, missing);
  EXPECT_TRUE(VDeleteFile(to.c_str()));
  EXPECT_TRUE(VRemoveDirectory(top.c_str()));

  // This would become "/" on its way to the system.
  EXPECT_FALSE(VDeleteFile(L"a\xDC2F"));
  // 0xDC2F would stand for byte 0x2F, but ASCII bytes need no such escape, so the conversion
  // refuses it.
  EXPECT_EQ(VGetLastError(), static_cast<int>(msg::NoUnicodeMapping));
}

TEST(Directories, TreesAreCreatedAndRemoved) {
  const TemporaryFolder folder;
  const std::string tree = folder / "tree", outside = folder / "outside";
  VSecurityAttributes attributes(0700);
  EXPECT_TRUE(CreateDirectoryTree((tree + "/a/b\xE9/c/").c_str(), &attributes));
  EXPECT_EQ(VFileStatus((tree + "/a").c_str()).GetStat().st_mode & 0777, 0700u);
  // An existing directory counts as success, with EEXIST left behind for a caller who wants to
  // know.
  EXPECT_TRUE(CreateDirectoryTree(tree.c_str()));
  EXPECT_EQ(VGetLastError(), EEXIST);
  WriteTestFile(tree + "/a/b\xE9/\xFF", "");
  // One part of this path is a regular file, so nothing can be created below it.
  EXPECT_FALSE(CreateDirectoryTree((tree + "/a/b\xE9/\xFF/d").c_str()));
  EXPECT_FALSE(CreateDirectoryTree(""));

  ASSERT_TRUE(CreateDirectoryTree(outside.c_str()));
  WriteTestFile(outside + "/kept", "");
  ASSERT_EQ(symlink(outside.c_str(), (tree + "/a/link").c_str()), 0);
  // The link inside the tree is removed itself, and what it points to stays.
  EXPECT_TRUE(RemoveDirectoryTree(VFileNameFromNative(tree).c_str()));
  EXPECT_FALSE(VFileStatus(tree.c_str()).Exists());
  EXPECT_TRUE(VFileStatus((outside + "/kept").c_str()).IsRegularFile());

  ASSERT_EQ(symlink(outside.c_str(), (folder / "link").c_str()), 0);
  // A link given as the tree itself is refused, even with the trailing slash that would make the
  // system follow it.
  EXPECT_FALSE(RemoveDirectoryTree((folder / "link").c_str()));
  EXPECT_FALSE(RemoveDirectoryTree((folder / "link/").c_str()));
  EXPECT_TRUE(VFileStatus((outside + "/kept").c_str()).Exists());
  EXPECT_FALSE(RemoveDirectoryTree((folder / "missing").c_str()));
  EXPECT_EQ(VGetLastError(), ENOENT);

  // Removal is also tried directly under "/", by a name relative to an open descriptor. The
  // process id keeps parallel runs apart, and the test needs the right to write there.
  const std::string name = "tvx" + std::to_string(getpid()), top = "/" + name;
  ASSERT_TRUE(CreateDirectoryTree((top + "/a").c_str()));
  const int root = open("/", O_RDONLY | O_CLOEXEC);
  EXPECT_TRUE(RemoveDirectoryTreeAt(root, name.c_str()));
  EXPECT_FALSE(RemoveDirectoryTree(top.c_str()));  // it is gone
  close(root);
}

TEST(Directories, TheExistingPartOfAPathIsFound) {
  const TemporaryFolder folder;
  const VUnicodeString top(folder.GetPath().c_str());
  WriteTestFile(folder / "file", "");
  VUnicodeString existing, rest;
  // "file" exists but isn't a directory, so the existing part ends above it. The rest comes back
  // without the doubled and trailing slashes.
  EXPECT_TRUE(VFindExistingDirectory((top + L"/file/a//b/").c_str(), existing, rest));
  EXPECT_EQ(existing, top);
  EXPECT_EQ(rest, L"file/a/b");
  EXPECT_TRUE(VFindExistingDirectory(L"/", existing, rest));
  EXPECT_EQ(existing, L"/");
  EXPECT_EQ(rest, L"");
  EXPECT_FALSE(VFindExistingDirectory(L"no/such", existing, rest));
}

TEST(Directories, IteratorTellsEntriesAndTheEnd) {
  const TemporaryFolder folder;
  VDirectoryIterator iterator;
  VString name;
  EXPECT_FALSE(iterator.Next(name));
  EXPECT_EQ(VGetLastError(), EBADF);
  EXPECT_EQ(iterator.Open((folder / "missing").c_str()), ENOENT);

  ASSERT_TRUE(VCreateDirectory((folder / "directory").c_str()));
  ASSERT_EQ(symlink("directory", (folder / "link").c_str()), 0);
  ASSERT_EQ(symlink("nowhere", (folder / "dangling").c_str()), 0);
  ASSERT_EQ(iterator.Open(folder.GetPath().c_str()), 0);
  std::set<std::string> names;
  while (iterator.Next(name)) {
    names.insert(name.c_str());
    // This follows links: "link" counts as a directory, "dangling" doesn't.
    EXPECT_EQ(iterator.IsDirectory(), name != "dangling") << name;
    const bool isLink = name == "link" || name == "dangling";
    EXPECT_EQ(S_ISLNK(iterator.GetLinkStat(name).st_mode), isLink) << name;
    // GetStat describes the target where there is one and the link itself otherwise, while
    // GetLinkStat describes the link in both cases.
    EXPECT_EQ(S_ISLNK(iterator.GetStat().st_mode), name == "dangling") << name;
  }
  EXPECT_EQ(VGetLastError(), static_cast<int>(msg::NoMoreFiles));
  // Asking again after the end gives the same answer and not a new pass.
  EXPECT_FALSE(iterator.Next(name));
  EXPECT_EQ(VGetLastError(), static_cast<int>(msg::NoMoreFiles));
  EXPECT_EQ(names, (std::set<std::string>{".", "..", "directory", "link", "dangling"}));
}

TEST(Directories, RestrictedFilesAreTheirOwnersAlone) {
  const TemporaryFolder folder;
  const VUnicodeString path = VFileNameFromNative(folder / "key");
  EXPECT_EQ(RestrictFileAccess(path.c_str()), ENOENT);
  WriteTestFile(folder / "key", "secret");
  EXPECT_EQ(RestrictFileAccess(path.c_str()), 0);
  EXPECT_EQ(VFileStatus(path.c_str()).GetStat().st_mode & 07777, 0600u);
}

TEST(Directories, Volumes) {
  const TemporaryFolder folder;
  // The iterator passes over the proc entry and the comment. In the last line \040 is the octal
  // escape for the space in "/no where".
  WriteTestFile(folder / "table",
                "proc /proc proc defaults 0 0\n"
                "# a comment\n"
                "/dev/sda1 / ext4 defaults 0 1\n"
                "server:/share /no\\040where nfs4 ro 0 0\n");
  VVolumeIterator iterator((folder / "table").c_str());
  VVolumeIterator::VolumeInformation volume;
  ASSERT_TRUE(iterator.Next(volume));
  EXPECT_EQ(volume.device, L"/dev/sda1");
  EXPECT_EQ(volume.type, L"ext4");
  EXPECT_EQ(volume.maxNameLength, 255u);
  ASSERT_TRUE(iterator.Next(volume));
  EXPECT_EQ(volume.directory, L"/no where");
  // A volume whose directory is missing is still returned, with length 0 and the reason in its
  // error.
  EXPECT_EQ(volume.maxNameLength, 0u);
  EXPECT_TRUE(volume.error == ENOENT);
  EXPECT_FALSE(iterator.Next(volume));

  // FromPath needs a path that exists. It finds /proc here, although the iterator passed over that
  // entry in the table.
  EXPECT_TRUE(volume.FromPath(L"/proc/self/status"));
  EXPECT_EQ(volume.directory, L"/proc");
  EXPECT_FALSE(volume.FromPath(L"/proc/missing"));
  EXPECT_TRUE(volume.error == ENOENT);
  EXPECT_TRUE(VVolumeIterator((folder / "missing").c_str()).GetError() == ENOENT);
}
