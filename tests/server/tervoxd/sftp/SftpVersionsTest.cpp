/*
 * Checks how client and server settle on an SFTP version and what depends on it: the extensions
 * announced, a later switch to another version, the order of messages, and sessions that can't
 * begin. Begin offers a version and returns the agreed one, or 0 if the channel was closed. The
 * rest of the server's first message stays in `client.reply`, where the tests read the extensions.
 */
#include "tests/server/tervoxd/sftp/SftpFixture.h"

using namespace SSH2;

using SftpVersionsTest = SftpTest;

// The server goes no higher than 6, so an offer of 7 gives 6. A forced version lowers a higher
// offer, 6 to 5, but a client that offers less than the forced version is turned away.
TEST_F(SftpVersionsTest, BothSidesAgreeOnOne) {
  const struct {
    uint32_t offered, forced, agreed;
    bool maySelect;
  } kCases[] = {
      {2, 0, 2, false}, {3, 0, 3, true},  {6, 0, 6, true},
      {7, 0, 6, true},  {6, 5, 5, false}, {4, 5, 0, false},
  };
  for (const auto& [offered, forced, agreed, maySelect] : kCases) {
    SCOPED_TRACE(offered * 10 + forced);
    session->config->ForceSftpVersion.SetValue(forced);
    SftpClient client(*session);
    EXPECT_EQ(client.Begin(offered), agreed);
    EXPECT_EQ(client.IsClosed(), agreed == 0);
    if (agreed == 0) continue;
    const std::string rest(client.reply.GetUnread().begin(), client.reply.GetUnread().end());
    EXPECT_EQ(rest.find("partial-v6") != rest.npos, maySelect);
    const bool isSelected = client.AskExtended("version-select", "4") == "status 0";
    // A version 2 client may switch although this isn't announced to it. Under a forced version
    // the request fails, which closes the channel.
    EXPECT_EQ(isSelected, maySelect || offered == 2);
    EXPECT_EQ(client.IsClosed(), !isSelected);
  }
}

TEST_F(SftpVersionsTest, AnnouncesExtensionsThatAreServed) {
  SftpClient client(*session);
  client.Begin(6);
  std::map<std::string, VString> extensions;
  VString name;
  // Names and their data alternate up to the end of the message.
  while (client.reply.GetRemaining() > 0) {
    client.reply.GetString(name);
    client.reply.GetString(extensions[name.c_str()]);
  }
  const auto read = [&](const char* extension) {
    const VString& data = extensions[extension];
    return SSHPacket::View({reinterpret_cast<const uint8_t*>(data.c_str()), data.length()});
  };
  SSHPacket newline = read("newline@marvoss.com");
  newline.GetString(name);
  EXPECT_EQ(name, "\n");
  EXPECT_EQ(extensions["versions"],
            "3,4,5,6,draft-ietf-secsh-filexfer-11@marvoss.com,partial-v6@marvoss.com");

  SSHPacket supported = read("supported2");
  uint32_t attributes, count;
  supported.GetUInt32(&attributes);
  // The bits are size (0x01), permissions (0x04), access time (0x08), modification time (0x20),
  // owner and group (0x80) and extended attributes (0x80000000). The creation time, 0x10, is not
  // among them.
  EXPECT_EQ(attributes, 0x800000ADu);
  // Passes four fields of 4 bytes, two block vectors of 2 and the 4-byte count of attribute
  // extensions. That count must be 0, or names would come before the next count.
  supported.Skip(24);
  supported.GetUInt32(&count);
  EXPECT_EQ(count, 18u);
  // Asks for 17 of the 18 names; the last is only read, after the loop, to reach the end of the
  // data.
  while (--count > 0) {
    supported.GetString(name);
    // A new client for each name, as a failed request may close the channel. The requests carry no
    // data, so any answer but status 8, unsupported, will do.
    SftpClient asking(*session);
    asking.Begin(6);
    EXPECT_NE(asking.AskExtended(name.c_str()), "status 8") << name;
  }
  supported.GetString(name);
  EXPECT_EQ(supported.GetRemaining(), 0u);
  EXPECT_EQ(client.AskExtended("unknown"), "status 8");
}

// The selected version shows in how links are made, and in the size of attributes.
TEST_F(SftpVersionsTest, ClientsMaySelectAnother) {
  // Version 3 serves SYMLINK and version 6 serves LINK. "partial-v6" serves both but keeps the
  // attributes of version 3, which are 4 bytes of flags when empty; later versions add a type
  // byte, which makes 5.
  const struct {
    uint32_t offered;
    const char* selected;
    const char *answer, *symlink, *link;
    size_t attributesSize;  // of empty ones; 0 if the channel closes
  } kCases[] = {
      {3, "", "status 5", "", "", 0},
      {6, "7", "status 5", "", "", 0},
      {6, "5", "status 0", "status 0", "status 8", 5},
      {6, "3", "status 0", "status 0", "status 8", 4},
      {3, "6", "status 0", "status 8", "status 0", 5},
      {3, "draft-ietf-secsh-filexfer-11@marvoss.com", "status 0", "status 8", "status 0", 5},
      {3, "partial-v6@marvoss.com", "status 0", "status 0", "status 0", 4},
  };
  for (const auto& [offered, selected, answer, symlink, link, attributesSize] : kCases) {
    SCOPED_TRACE(selected);
    SftpClient client(*session);
    client.Begin(offered);
    ASSERT_EQ(client.AskExtended("version-select", selected), answer);
    if (attributesSize == 0) {
      EXPECT_TRUE(client.IsClosed());
      continue;
    }
    EXPECT_EQ(client.Ask(SSH_FXP_SYMLINK, "target", "symlink"), symlink);
    EXPECT_EQ(client.Ask(SSH_FXP_LINK, "link", "target", true), link);
    for (const char* name : {"symlink", "link"}) std::filesystem::remove(folder / name);
    // Version 3 has a second name in between.
    const std::string missing = folder / "missing";
    EXPECT_EQ(client.Ask(SSH_FXP_REALPATH, "missing"), "name " + missing);
    const size_t secondName = attributesSize == 4 ? 4 + missing.size() : 0;
    EXPECT_EQ(client.reply.GetRemaining(), secondName + attributesSize);
  }
}

// A request before the first message and a VERSION message from the client both close the channel
// without an answer.
TEST_F(SftpVersionsTest, NothingIsServedOutOfOrder) {
  for (const bool hasBegun : {false, true}) {
    SftpClient client(*session);
    if (hasBegun) client.Begin(3);
    EXPECT_EQ(client.Ask(hasBegun ? SSH_FXP_VERSION : SSH_FXP_STAT, "/"), "");
    EXPECT_TRUE(client.IsClosed());
  }
}

// Requests that come before the version is agreed on are served in their order.
TEST_F(SftpVersionsTest, RequestsMayComeWithTheFirstMessage) {
  SftpClient client(*session);
  std::string bytes = SftpClient::MakeRecord(SSH_FXP_INIT, 3);
  for (const char* name : {"a", "b"}) {
    bytes += SftpClient::MakeRecord(SSH_FXP_MKDIR, 1, name, 0);
  }
  // This can succeed only after both folders have been made, so "a/b" proves the order.
  bytes += SftpClient::MakeRecord(SSH_FXP_RENAME, 2, "b", "a/b");
  client.Send(bytes);
  EXPECT_TRUE(std::filesystem::exists(folder / "a/b"));
}

TEST_F(SftpVersionsTest, NothingBeginsWithoutUserOrRoots) {
  user->isThere = false;
  SftpClient client(*session);
  EXPECT_EQ(client.Begin(3), 0u);
  EXPECT_TRUE(client.IsClosed());

  user->isThere = true;
  VirtualRoot root;
  root.alias = L"gone";
  root.directory = L"/nonexistent";
  session->config->SFTPVirtualDirectories.SetValue({root});
  SftpClient other(*session);
  EXPECT_EQ(other.Begin(3), 0u);
  const Lines sent = other.connection.TakeSent();
  // Extended data of type 1 is standard error in SSH, so the client gets a message before the
  // channel closes.
  ASSERT_EQ(sent.size(), 2u);
  EXPECT_TRUE(sent[0].starts_with("extended 7 1 "));
  EXPECT_EQ(sent[1], "close 7");
}
