/*
 * Cuts SFTP requests short at every length and checks that each is answered with status 5. All go
 * through one client, whose handle 0 is opened first and must outlive them. The end shows that the
 * handle still reads, that no entry was added or lost, and what happens to an unserved type and a
 * missing id.
 */
#include "tests/server/tervoxd/sftp/SftpFixture.h"

using namespace SSH2;

using SftpMalformedTest = SftpTest;

// An incomplete request gets one answer, and the next request is served. If even the id is missing,
// the channel is closed.
TEST_F(SftpMalformedTest, RequestsThatEndTooSoonGetTheirAnswer) {
  WriteTestFile(folder / "file", "text");
  std::filesystem::create_directory(folder / "folder");
  SftpClient client(*session);
  client.Begin(6);
  // Empty attributes of version 6: 4 bytes of flags, then the type byte.
  const SSHPacket attributes = SftpClient::Pack(0, uint8_t{1});
  client.Ask(SSH_FXP_OPEN, "file", 3, 2, attributes);
  const SSHPacket handle = SftpClient::MakeHandle(0);
  // Each row ends with the last field its request requires. With an optional field at the end,
  // some of the cut requests would be complete.
  const struct {
    SftpMessage type;
    SSHPacket fields;
  } kRequests[] = {
      {SSH_FXP_OPEN, SftpClient::Pack("file", 1, 2, attributes)},
      {SSH_FXP_CLOSE, handle},
      {SSH_FXP_READ, SftpClient::Pack(handle, uint64_t{0}, 1)},
      {SSH_FXP_WRITE, SftpClient::Pack(handle, uint64_t{0}, "x")},
      {SSH_FXP_LSTAT, SftpClient::Pack("file", 1)},
      {SSH_FXP_FSTAT, SftpClient::Pack(handle, 1)},
      {SSH_FXP_SETSTAT, SftpClient::Pack("file", attributes)},
      {SSH_FXP_FSETSTAT, SftpClient::Pack(handle, attributes)},
      {SSH_FXP_OPENDIR, SftpClient::Pack("folder")},
      {SSH_FXP_READDIR, handle},
      {SSH_FXP_REMOVE, SftpClient::Pack("file")},
      {SSH_FXP_MKDIR, SftpClient::Pack("new", attributes)},
      {SSH_FXP_RMDIR, SftpClient::Pack("folder")},
      {SSH_FXP_REALPATH, SftpClient::Pack("file")},
      {SSH_FXP_STAT, SftpClient::Pack("file", 1)},
      {SSH_FXP_RENAME, SftpClient::Pack("file", "new", 0)},
      {SSH_FXP_READLINK, SftpClient::Pack("file")},
      {SSH_FXP_LINK, SftpClient::Pack("new", "file", true)},
      {SSH_FXP_EXTENDED, SftpClient::Pack("space-available", "file")},
      {SSH_FXP_EXTENDED, SftpClient::Pack("statvfs@openssh.com", "file")},
      {SSH_FXP_EXTENDED, SftpClient::Pack("home-directory", "root")},
      {SSH_FXP_EXTENDED, SftpClient::Pack("copy-file", "file", "new", false)},
      {SSH_FXP_EXTENDED, SftpClient::Pack("make-temp-folder", attributes)},
      {SSH_FXP_EXTENDED,
       SftpClient::Pack("check-file-name", "file", "md5", uint64_t{0}, uint64_t{0}, 0)},
  };
  for (const auto& [type, fields] : kRequests) {
    // Runs from no fields at all to one byte short: "file" packs into 4 + 4 bytes, so REMOVE is
    // cut to 0 through 7.
    for (size_t length = 0; length < fields.GetLength(); ++length) {
      SSHPacket cut = fields;
      cut.Truncate(length);
      EXPECT_EQ(client.Ask(type, cut), "status 5") << int{type} << " " << length;
    }
  }
  EXPECT_EQ(client.Ask(SSH_FXP_READ, handle, uint64_t{0}, 9), "data text");
  // These are the file and the folder made above.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.GetPath()), {}), 2);

  EXPECT_EQ(client.Ask(22, handle), "status 8");
  // MakeRecord adds no id of its own, so a single byte stands where the 4-byte id belongs.
  client.Send(SftpClient::MakeRecord(SSH_FXP_CLOSE, uint8_t{1}));
  EXPECT_TRUE(client.IsClosed());
}
