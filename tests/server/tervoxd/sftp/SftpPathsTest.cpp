/*
 * Checks SFTP requests that act on paths: the status a failure gets in each version, how names are
 * made, renamed, linked and removed, how command rights block this, how REALPATH resolves a path,
 * and how an unknown owner is reported. Requests name paths relative to the fixture's folder, and
 * the tests then inspect that folder directly. Ask returns a reply as short text, such as a status
 * code or a name, and leaves the unread rest in `client.reply`.
 */
#include "tests/server/tervoxd/sftp/SftpFixture.h"

using namespace SSH2;

using SftpPathsTest = SftpTest;

// Older versions lack the finer codes and get a general one instead. Making a folder that exists
// is status 11 from version 4 on but status 4 in version 3, and a path through a file is status 19
// from version 5 on but status 2 before.
TEST_F(SftpPathsTest, FailuresAreNamedAsTheVersionKnowsThem) {
  std::filesystem::create_directories(folder / "full/folder");
  WriteTestFile(folder / "file", "");
  // The link's target is its own name, so following it never ends.
  std::filesystem::create_symlink("loop", folder / "loop");
  // 0x3a is the colon, which makes "a:b" an invalid name.
  session->config->InvalidFilepathCharacters.SetValue(EncodedCharacterList({L"0x3a"}));
  const struct {
    SftpMessage type;
    const char* path;
    const char* answers[4];  // in versions 3 to 6
  } kCases[] = {
      {SSH_FXP_STAT, "missing", {"status 2", "status 2", "status 2", "status 2"}},
      {SSH_FXP_MKDIR, "full", {"status 4", "status 11", "status 11", "status 11"}},
      {SSH_FXP_RMDIR, "full", {"status 4", "status 4", "status 18", "status 18"}},
      {SSH_FXP_STAT, "file/missing", {"status 2", "status 2", "status 19", "status 19"}},
      {SSH_FXP_RMDIR, "file", {"status 2", "status 2", "status 19", "status 19"}},
      {SSH_FXP_REMOVE, "full", {"status 4", "status 4", "status 4", "status 24"}},
      {SSH_FXP_STAT, "loop", {"status 2", "status 2", "status 21", "status 21"}},
      {SSH_FXP_MKDIR, "a:b", {"status 3", "status 3", "status 20", "status 20"}},
  };
  for (uint32_t version = 3; version <= 6; ++version) {
    SftpClient client(*session);
    client.Begin(version);
    for (const auto& [type, path, answers] : kCases) {
      // Attributes and wanted attributes begin alike.
      const std::string answer = client.Ask(type, path, 0, uint8_t{5});
      EXPECT_EQ(answer, answers[version - 3]) << path << " in version " << version;
      // Ask has read the status code, so the next string is its message.
      VString text;
      client.reply.GetString(text);
      EXPECT_EQ(text == "No such file", answer == "status 2") << text;
    }
  }
  // Before version 3, a status has no text.
  SftpClient client(*session);
  client.Begin(2);
  EXPECT_EQ(client.Ask(SSH_FXP_STAT, "missing"), "status 2");
  EXPECT_EQ(client.reply.GetRemaining(), 0u);
}

// The steps build on one another, each leaving the names that the next one needs. The folder must
// be empty again before the second half reuses "a" and "b".
TEST_F(SftpPathsTest, NamesAreMadeMovedAndRemoved) {
  SftpClient client(*session);
  client.Begin(3);
  const auto ask = [&](SftpMessage type, const auto&... fields) {
    EXPECT_EQ(client.Ask(type, fields...), "status 0") << int{type};
  };
  // Flag 4 says that permissions are the attribute that follows.
  ask(SSH_FXP_MKDIR, "folder", 4, 0700);
  ask(SSH_FXP_SETSTAT, "folder", 4, 0750);
  EXPECT_EQ(std::filesystem::status(folder / "folder").permissions(), std::filesystem::perms(0750));
  WriteTestFile(folder / "a", "a");
  WriteTestFile(folder / "b", "b");
  // The plain rename of version 3 doesn't replace an existing file, while the OpenSSH extension
  // does, like rename() in POSIX.
  EXPECT_EQ(client.Ask(SSH_FXP_RENAME, "a", "b"), "status 4");
  EXPECT_EQ(ReadTestFile(folder / "b"), "b");
  EXPECT_EQ(client.AskExtended("posix-rename@openssh.com", "a", "b"), "status 0");
  EXPECT_EQ(ReadTestFile(folder / "b"), "a");
  // The target comes first, the order OpenSSH uses. As the target doesn't exist, LSTAT can
  // describe the link, but STAT follows it and fails.
  ask(SSH_FXP_SYMLINK, "/nowhere", "link");
  EXPECT_EQ(client.Ask(SSH_FXP_READLINK, "link"), "name /nowhere");
  EXPECT_EQ(client.Ask(SSH_FXP_LSTAT, "link"), "attributes");
  EXPECT_EQ(client.Ask(SSH_FXP_STAT, "link"), "status 2");
  // The hard link is made to the symbolic link itself and not to its target, so "copy" can be read
  // as a link too.
  EXPECT_EQ(client.AskExtended("hardlink@openssh.com", "link", "copy"), "status 0");
  EXPECT_EQ(client.Ask(SSH_FXP_READLINK, "copy"), "name /nowhere");
  ask(SSH_FXP_REMOVE, "copy");
  ask(SSH_FXP_REMOVE, "link");
  EXPECT_EQ(client.AskExtended("hardlink@openssh.com", "b", "hard"), "status 0");
  EXPECT_EQ(std::filesystem::hard_link_count(folder / "b"), 2u);
  ask(SSH_FXP_REMOVE, "hard");
  ask(SSH_FXP_REMOVE, "b");
  ask(SSH_FXP_RMDIR, "folder");
  EXPECT_TRUE(std::filesystem::is_empty(folder.GetPath()));

  client.Begin(5);
  WriteTestFile(folder / "a", "a");
  WriteTestFile(folder / "b", "b");
  EXPECT_EQ(client.AskExtended("posix-rename@openssh.com", "a", "b"), "status 0");
  WriteTestFile(folder / "a", "a");
  // With a flags field of 0 the extension no longer overwrites, and "b" exists. RENAME below may
  // replace it because flag 1 means overwrite.
  EXPECT_EQ(client.AskExtended("posix-rename@openssh.com", "a", "b", 0), "status 11");
  EXPECT_EQ(client.Ask(SSH_FXP_RENAME, "a", "b", 1), "status 0");
  client.Begin(6);
  // LINK takes the new name first, unlike SYMLINK above; false asks for a hard link.
  EXPECT_EQ(client.Ask(SSH_FXP_LINK, "hard", "b", false), "status 0");
  EXPECT_EQ(std::filesystem::hard_link_count(folder / "b"), 2u);
}

// Tries each request twice, first with its own right denied and then with all the others denied.
// Status 3 and then status 0 show that this right alone decides among the command rights.
TEST_F(SftpPathsTest, CommandControlLeavesAllAsItWas) {
  WriteTestFile(folder / "file", "text");
  std::filesystem::create_directory(folder / "folder");
  // The sizes of 0 would empty the file, so its text shows that a refused request did nothing. In
  // the FSETSTAT row, 4 and 0 spell out a handle: its length, then its number.
  const struct {
    uint32_t denied, version;
    SftpMessage type;
    SSHPacket fields;
  } kCases[] = {
      {sftp_command::kSetStat, 3, SSH_FXP_SETSTAT, SftpClient::Pack("file", 1, uint64_t{0})},
      {sftp_command::kFSetStat, 3, SSH_FXP_FSETSTAT, SftpClient::Pack(4, 0, 1, uint64_t{0})},
      {sftp_command::kRmdir, 3, SSH_FXP_RMDIR, SftpClient::Pack("folder")},
      {sftp_command::kRemove, 3, SSH_FXP_REMOVE, SftpClient::Pack("file")},
      {sftp_command::kRename, 3, SSH_FXP_RENAME, SftpClient::Pack("file", "new")},
      {sftp_command::kRename, 3, SSH_FXP_EXTENDED,
       SftpClient::Pack("posix-rename@openssh.com", "file", "new")},
      {sftp_command::kLink, 3, SSH_FXP_SYMLINK, SftpClient::Pack("file", "new")},
      {sftp_command::kLink, 6, SSH_FXP_LINK, SftpClient::Pack("new", "file", false)},
      {sftp_command::kSetStat, 6, SSH_FXP_EXTENDED,
       SftpClient::Pack("copy-file", "file", "new", false, 4, uint8_t{1}, 0600)},
  };
  for (const auto& [denied, version, type, fields] : kCases) {
    SCOPED_TRACE(int{type});
    SftpClient client(*session);
    client.Begin(3);
    // Provides handle 0 for the FSETSTAT case. The fields are those of version 3, so this comes
    // before the switch to the case's version.
    client.Ask(SSH_FXP_OPEN, "file", 3, 0);
    client.Begin(version);
    user->denied = denied;
    EXPECT_EQ(client.Ask(type, fields), "status 3");
    EXPECT_EQ(ReadTestFile(folder / "file"), "text");
    EXPECT_TRUE(std::filesystem::exists(folder / "folder"));
    EXPECT_FALSE(std::filesystem::exists(folder / "new"));
    user->denied = ~denied;
    EXPECT_EQ(client.Ask(type, fields), "status 0");
    // Restores what the next case expects, whichever request ran; neither call minds if there is
    // nothing to do.
    std::filesystem::remove(folder / "new");
    std::filesystem::create_directory(folder / "folder");
    WriteTestFile(folder / "file", "text");
  }
}

TEST_F(SftpPathsTest, PathsAreFollowedPartByPart) {
  std::filesystem::create_directories(folder / "a/b");
  std::filesystem::create_symlink("a/b", folder / "link");
  const std::string home = folder.GetPath();
  // In version 6 a control byte may follow the path. With 1 the parts are joined as text, so "/x",
  // "y" and "../z" give "/x/z". With 2 links are resolved and a missing name is accepted, which 3
  // refuses. "link", ".." and "b" lead to a/b, up to a and down to a/b again; joined as text they
  // would give "b".
  const struct {
    uint32_t version;
    SSHPacket fields;
    std::string answer;
  } kCases[] = {
      {3, SftpClient::Pack("."), "name " + home},
      {3, SftpClient::Pack("link"), "name " + home + "/a/b"},
      {3, SftpClient::Pack("missing"), "name " + home + "/missing"},
      {6, SftpClient::Pack("link"), "name " + home + "/link"},
      {6, SftpClient::Pack("/x", uint8_t{1}, "y", "../z"), "name /x/z"},
      {6, SftpClient::Pack("link", uint8_t{2}, "..", "b"), "name " + home + "/a/b"},
      {6, SftpClient::Pack("missing", uint8_t{3}), "status 2"},
      {6, SftpClient::Pack("missing", uint8_t{2}), "name " + home + "/missing"},
  };
  for (const auto& [version, fields, answer] : kCases) {
    SftpClient client(*session);
    client.Begin(version);
    EXPECT_EQ(client.Ask(SSH_FXP_REALPATH, fields), answer);
  }

  SSHPacket deep = SftpClient::Pack("/", uint8_t{2});
  // The parts cancel out in pairs. Joined into one string they would take 1000 * 4 + 1000 * 3 =
  // 7000 characters, more than the 4096 Linux allows for a path.
  for (int i = 0; i < 2000; ++i) deep.PutString(i % 2 ? ".." : "tmp");
  SftpClient client(*session);
  client.Begin(6);
  EXPECT_EQ(client.Ask(SSH_FXP_REALPATH, deep), "name /");
}

TEST_F(SftpPathsTest, TheAnswerNamesAnUnknownOwner) {
  // Flags 0x84 stand for owner and group (0x80) and permissions (0x04); type 2 is a directory.
  const SSHPacket stranger =
      SftpClient::Pack("folder", 0x84, uint8_t{2}, "stranger@localhost", "root@localhost", 0700);
  SftpClient client(*session);
  client.Begin(6);
  EXPECT_EQ(client.Ask(SSH_FXP_MKDIR, stranger), "status 16");
  VString text, name;
  client.reply.GetString(text);
  // The language tag lies between the message and the owner's name and is read only to get past
  // it.
  client.reply.GetString(text);
  client.reply.GetString(name);
  EXPECT_EQ(name, "stranger@localhost");
  // Flag 0x10 is the creation time, which can't be set. In the request after it, 0x120 joins the
  // modification time (0x20) with its nanoseconds (0x100).
  EXPECT_EQ(client.Ask(SSH_FXP_SETSTAT, ".", 0x10, uint8_t{2}, uint64_t{0}), "status 4");
  // A time with its nanoseconds.
  EXPECT_EQ(client.Ask(SSH_FXP_SETSTAT, ".", 0x120, uint8_t{2}, uint64_t{7}, 5), "status 0");

  client.Begin(4);
  // Version 4 makes the folder despite the unknown owner. The status also shows that the failed
  // request left no folder behind, as that would give status 11.
  EXPECT_EQ(client.Ask(SSH_FXP_MKDIR, stranger), "status 0");
  EXPECT_EQ(std::filesystem::status(folder / "folder").permissions(), std::filesystem::perms(0700));
}
