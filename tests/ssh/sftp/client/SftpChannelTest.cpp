/*
 * Plays a scripted server to the SFTP client's channel and compares the records it sends, byte by
 * byte, with what the negotiated version and extensions call for. A test starts an operation,
 * takes its request with `Next`, answers with `Status` or `Reply`, and then looks at the message
 * ids that the callbacks left in `heard`, where 0 is success. `Next` has to come before the
 * answer, since the answers name no request themselves. Operations of several steps, such as a
 * rename, send their next request only after the previous answer.
 */
#include "ssh/sftp/SftpMessages.h"
#include "ssh/sftp/SftpOpenFlags.h"
#include "ssh/sftp/client/ComposePath.h"
#include "ssh/sftp/client/SftpClientMessages.h"
#include "tests/ssh/sftp/client/ScriptedSftp.h"

using namespace SSH2;
using Heard = ScriptedSftp::Heard;

// Attributes as version 3 writes them: flags, then the mode. There is no type byte, so the file
// type has to come from the S_IFREG bits.
static const std::string kFile = Fields(sftp_attr::kPermissions, S_IFREG);

TEST(SftpChannel, SelectsAVersionAndTakesItsDefaults) {
  // The server answers with version 3 but lists 3, 4, 6 and 7. The channel takes 6, the highest
  // listed one it can speak, as it refuses 7 further below.
  ScriptedSftp s(3, Fields("limits@openssh.com", "1", "versions", "3,4,6,7"), {});
  EXPECT_EQ(s.Next(), Fields(SSH_FXP_EXTENDED, "version-select", "6"));
  EXPECT_EQ(s.Next(), Fields(SSH_FXP_EXTENDED, "fs-multiple-roots-supported@marvoss.com", false));
  // The version is settled, but the channel isn't ready until the question about multiple roots is
  // answered; a refusal is answer enough.
  EXPECT_FALSE(s.owner->isReady);
  s.Status(SSH_FX_OP_UNSUPPORTED);
  EXPECT_TRUE(s.owner->isReady);
  s.Next();
  s.Reply(SSH_FXP_EXTENDED_REPLY, Fields(0ul, 1ul << 30, 0ul, 0ul));
  // The server allows reads of 1 GiB, and the channel still keeps to 256 KiB.
  EXPECT_EQ(s.channel->GetMaxReadLength(), 256u << 10);
  s.Next();

  // Made for version 3 but written for version 6: the time takes 64 bits and a type byte follows
  // the flags.
  SftpAttrib attributes(3);
  attributes.SetModifyTime({77});
  s.channel->SetStat("f", attributes, s.Listen());
  EXPECT_EQ(s.Next(), Fields(SSH_FXP_SETSTAT, "f", sftp_attr::kModifyTime, uint8_t{5}, 77ul));

  // With this vendor the channel goes down to version 3, although the server starts at 6 and lists
  // it.
  const std::string vendor = Fields("Green End", "Green End SFTP Server", "2", 0ul);
  ScriptedSftp converting(6, Fields("versions", "3,4,5,6", "vendor-id", vendor), {});
  EXPECT_EQ(converting.Next(), Fields(SSH_FXP_EXTENDED, "version-select", "3"));
  EXPECT_EQ(converting.channel->GetVersion(), 3u);
}

TEST(SftpChannel, HostileRepliesCloseIt) {
  constexpr uint32_t kClosed = msg::SftpChannelClosed, kMalformed = msg::SftpReplyMalformed;
  const struct {
    std::string record;  // request 0 is a READ of 4 bytes, 1 an OPENDIR, 2 a READLINK, 3 a STAT
    // `error` is what the owner is told, `first` the report heard first. A record that can be tied
    // to a request fails that request as malformed before the others hear of the closing; one
    // without a usable id or type closes them all alike.
    uint32_t error, first;
  } cases[] = {
      {Fields(SSH_FXP_STATUS, 4, 0), msg::SftpReplyIdInvalid, kClosed},
      {Fields(uint8_t{77}, 0), msg::SftpReplyTypeInvalid, kClosed},
      {Fields(SSH_FXP_VERSION, 3), kMalformed, kClosed},
      {Fields(SSH_FXP_STATUS), kMalformed, kClosed},
      {Fields(SSH_FXP_STATUS, 0), kMalformed, kMalformed},
      {Fields(SSH_FXP_DATA, 0, "12345"), kMalformed, kMalformed},
      {Fields(SSH_FXP_DATA, 0, 4) + "12", kMalformed, kMalformed},
      {Fields(SSH_FXP_HANDLE, 1, std::string(257, 'h')), kMalformed, kMalformed},
      {Fields(SSH_FXP_NAME, 2, 0), kMalformed, kMalformed},
      {Fields(SSH_FXP_NAME, 2, UINT32_MAX, "a", "a", 0), kMalformed, kMalformed},
      {Fields(SSH_FXP_ATTRS, 3, sftp_attr::kExtended, UINT32_MAX), kMalformed, kMalformed},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    ScriptedSftp s(3);
    s.channel->Read(*s.MakeHandle(), 0, 4, s.Listen());
    // The temporary handle dies at the end of the previous statement, which sends its close after
    // the READ. Answering it frees its id, so the OPENDIR below becomes request 1.
    s.Next(), s.Next(), s.Status(SSH_FX_OK);  // the close of that handle
    s.channel->OpenDir("d", s.Listen());
    s.channel->ReadLink("l", s.Listen());
    s.channel->Stat("f", 0, s.Listen());
    s.Receive(c.record);
    EXPECT_EQ(s.owner->error, c.error);
    EXPECT_EQ(s.heard, (Heard{c.first, kClosed, kClosed, kClosed}));

    // On a closed channel the report isn't made inside the call but in the next turn of the loop,
    // so a caller needn't expect its callback before the call returns.
    s.channel->SetStat("f", SftpAttrib(3), s.Listen());
    EXPECT_EQ(s.heard.size(), 4u);
    s.loop->RunOnce(nullptr, 0);
    EXPECT_EQ(s.heard.size(), 5u);
  }
  EXPECT_EQ(ScriptedSftp(7).owner->error, kMalformed);

  ScriptedSftp tooLong(3);
  tooLong.Receive(std::string(2 << 20, 'x'));
  tooLong.connection.Receive(SSH_MSG_CHANNEL_CLOSE, 0);
  // The error is the breach of the protocol, not the plain SftpClosedByServer that a CHANNEL_CLOSE
  // gives in the next test.
  EXPECT_EQ(tooLong.owner->error, msg::ChannelProtocolError);
}

TEST(SftpChannel, RepliesOfAnotherKindAreDiscarded) {
  ScriptedSftp s(3);
  s.channel->Extended("x", SSHPacket(), s.Listen());
  s.Next();
  // None of these types answers an extended request. They neither end it nor produce a report, so
  // the status after them is still its answer.
  for (const uint8_t type : {SSH_FXP_HANDLE, SSH_FXP_DATA, SSH_FXP_NAME, SSH_FXP_ATTRS}) {
    s.Reply(type, Fields(0));
  }
  EXPECT_EQ(s.channel->GetReplyCount(), 0u);
  s.Status(99);
  s.channel->Stat("f", 0, s.Listen());
  s.Next();
  // A success without attributes is no answer to a STAT, so it's reported as a failure, like the
  // unknown status 99.
  s.Status(SSH_FX_OK);
  EXPECT_EQ(s.heard, (Heard{msg::SftpServerFailure, msg::SftpServerFailure}));

  s.connection.Receive(SSH_MSG_CHANNEL_EXTENDED_DATA, 0, 1, "\n  error:\x01 bad\n");
  s.connection.Receive(SSH_MSG_CHANNEL_CLOSE, 0);
  // Text from the server is tidied before it's shown: the leading white space and the control
  // character are gone, and the last line break has become a space.
  EXPECT_EQ(s.owner->text, "error: bad ");
  EXPECT_EQ(s.owner->error, msg::SftpClosedByServer);
}

TEST(SftpChannel, AppendsWhereTheServerDoesntAnnounceIt) {
  using namespace open_flag;
  constexpr uint32_t kReadAndWrite = 0x3, kWriteAndAppend = 0x6;
  // The server announces text mode and the access bits 0x3, so neither appending access nor an
  // append flag. The channel then asks for writing as well (0x6) and puts plain kAppend in the
  // place of kAppendAtomic.
  const std::string abilities =
      Fields(0, 0, kTextMode, kReadAndWrite, 0, uint16_t{0}, uint16_t{0}, 0, 0);
  ScriptedSftp s(6, Fields("supported2", abilities));
  s.channel->Open("f", file_access::kAppendData, kOpenExisting | kAppendAtomic, SftpAttrib(6),
                  s.Listen());
  // The first 14 bytes are the type (1), the name "f" with its length (5), the access (4) and the
  // flags (4); the attributes after them don't matter here.
  EXPECT_EQ(s.Next().substr(0, 14),
            Fields(SSH_FXP_OPEN, "f", kWriteAndAppend, kOpenExisting | kAppend));
}

TEST(SftpChannel, OpensInOldVersionsForNoMoreThanIsAsked) {
  using namespace open_flag;
  using namespace file_access;
  const struct {
    // `old` holds the flags of version 3: 0x2A is exclusive 0x20, create 0x8 and write 0x2, while
    // 0x53 is text 0x40, truncate 0x10, write 0x2 and read 0x1. Truncating an existing file must
    // not add the create bit.
    uint32_t access, flags, old;
  } cases[] = {{kGenericRead, kOpenOrCreate, 0x9},
               {kWrite, kCreateNew, 0x2A},
               {kAppendData, kOpenExisting | kAppendAtomic, 0x6},
               {kRead | kWrite, kTruncateExisting | kTextMode, 0x53}};
  ScriptedSftp s(3);
  for (const auto& c : cases) {
    s.channel->Open("f", c.access, c.flags, SftpAttrib(6), s.Listen());
    EXPECT_EQ(s.Next(), Fields(SSH_FXP_OPEN, "f", c.old, 0));
  }
}

TEST(SftpChannel, WhatAVersionCannotSayIsRefused) {
  ScriptedSftp s(3);
  SftpAttrib owned(6);
  owned.flags = sftp_attr::kOwnerGroup;
  owned.owner = L"ann";
  // Kept in a variable so that no close is sent before the end of the test, where `Next` has to
  // find nothing.
  const SftpHandlePointer handle = s.MakeHandle();
  s.channel->SetStat("f", owned, s.Listen());
  // Without extensions even a symbolic link is refused, as nothing tells in which order this
  // server reads the two paths; the next test has extensions that do.
  for (const bool symbolic : {false, true}) s.channel->CreateLink("l", "f", symbolic, s.Listen());
  s.channel->Block(*handle, 0, 1, 0, s.Listen());
  s.channel->OpenDirectoryChanges("d", true, 1, 2, s.Listen());
  s.loop->RunOnce(nullptr, 0);
  EXPECT_EQ(s.heard, Heard(5, msg::SftpOperationUnsupported));
  EXPECT_EQ(s.Next(), "");
}

TEST(SftpChannel, MakesLinksInTheServersOrder) {
  const std::string order = Fields("symlink-order@rjk.greenend.org.uk");
  const struct {
    uint32_t version;
    std::string extensions, request;
    bool symbolic = true;
  } cases[] = {
      {3, order + Fields("linkpath-targetpath"), Fields(SSH_FXP_SYMLINK, "link", "target")},
      {3, order + Fields("targetpath-linkpath"), Fields(SSH_FXP_SYMLINK, "target", "link")},
      {3, Fields("newline@marvoss.com", "\n"), Fields(SSH_FXP_SYMLINK, "target", "link")},
      {3, Fields("hardlink@openssh.com", "1"),
       Fields(SSH_FXP_EXTENDED, "hardlink@openssh.com", "target", "link"), false},
      {6, "", Fields(SSH_FXP_LINK, "link", "target", true)},
  };
  for (const auto& c : cases) {
    ScriptedSftp s(c.version, c.extensions);
    s.channel->CreateLink("link", "target", c.symbolic, s.Listen());
    EXPECT_EQ(s.Next(), c.request);
  }
}

TEST(SftpChannel, AFailedRenameKeepsTheTarget) {
  for (const uint32_t second : {SSH_FX_OK, SSH_FX_PERMISSION_DENIED}) {
    ScriptedSftp s(3);
    s.channel->Rename("a", "d/b", SftpChannel::kOverwrite, s.Listen());
    EXPECT_EQ(s.Next(), Fields(SSH_FXP_RENAME, "a", "d/b"));
    s.Status(SSH_FX_FAILURE);
    EXPECT_EQ(s.Next(), Fields(SSH_FXP_LSTAT, "d/b"));
    s.Reply(SSH_FXP_ATTRS, kFile);
    // The name to set aside to is chosen by the channel, so it's cut out of the request: the 0
    // stands in for the four bytes of its length.
    const std::string aside = s.Next().substr(Fields(SSH_FXP_RENAME, "d/b", 0).size());
    EXPECT_TRUE(aside.starts_with("d/."));
    s.Status(SSH_FX_OK);
    EXPECT_EQ(s.Next(), Fields(SSH_FXP_RENAME, "a", "d/b"));
    s.Status(second);
    // If the second attempt succeeds, the old target is removed; otherwise it gets its name back.
    // The caller hears the error of that attempt, not the success of the restoring.
    EXPECT_EQ(s.Next(),
              second ? Fields(SSH_FXP_RENAME, aside, "d/b") : Fields(SSH_FXP_REMOVE, aside));
    s.Status(SSH_FX_OK);
    EXPECT_EQ(s.heard, Heard{second ? EACCES : 0u});
  }
}

TEST(SftpChannel, RealPathOfAnOldServer) {
  ScriptedSftp s(3);
  std::string path;
  s.channel->RealPath(".", {"d/f"}, SftpChannel::Check::StatIfExists,
                      [&](const SftpReport&, auto real) { path = real ? real->name.c_str() : ""; });
  EXPECT_EQ(s.Next(), Fields(SSH_FXP_STAT, "./d/f"));
  s.Reply(SSH_FXP_ATTRS, kFile);
  // The STAT found a regular file, so only its folder is resolved, and the name "f" is added to
  // the answer.
  EXPECT_EQ(s.Next(), Fields(SSH_FXP_REALPATH, "./d"));
  s.Reply(SSH_FXP_NAME, Fields(1, "/real", "", 0));
  EXPECT_EQ(path, "/real/f");

  // "/b" replaces the relative base, while the later "/d" is appended without a second slash. With
  // drives, "/b" keeps the drive of the base, and "D:b" discards all that came before it.
  EXPECT_STREQ(ComposePath("a", {"/b", ".", "c/", "/d"}, false).c_str(), "/b/c/d");
  EXPECT_STREQ(ComposePath("C:/a", {"/b"}, true).c_str(), "C:/b");
  EXPECT_STREQ(ComposePath("C:", {"a", "D:b", "c"}, true).c_str(), "D:b/c");
}
