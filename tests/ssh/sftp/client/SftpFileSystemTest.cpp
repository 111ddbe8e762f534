/*
 * Checks the file system operations built on an SFTP channel, most of them extended requests,
 * against a scripted server of version 6. One test compares the requests and what a bare success
 * means to each, another feeds replies and looks at the parsed values, and a third uses what the
 * server said of itself when it connected. The fixture's server, channel and handle are shared by
 * these steps, and replies are given in the order of the requests.
 */
#include "ssh/sftp/client/SftpFileSystem.h"

#include "Library/VUtils/messages/MessageModule.h"
#include "ssh/algorithms/AlgorithmMessages.h"
#include "ssh/sftp/client/SftpClientMessages.h"
#include "tests/ssh/sftp/client/ScriptedSftp.h"

using namespace SSH2;

class SftpFileSystemTest : public testing::Test {
 protected:
  // Makes a callback that notes the report and stores the answer in `value`, also when it's empty.
  // It holds a reference, so `value` has to live until the reply.
  template <class T>
  auto Keep(std::optional<T>& value) {
    return [this, &value](const SftpReport& report, std::optional<T> answer) {
      s.heard.push_back(report.GetMessageId());
      value = std::move(answer);
    };
  }
  // Needs a request that is already under way: it checks that one and then answers it. `request`
  // starts with the extension's name, without the type.
  void Answer(const std::string& request, const std::string& reply) {
    EXPECT_EQ(s.Next(), Fields(SSH_FXP_EXTENDED) + request);
    s.Reply(SSH_FXP_EXTENDED_REPLY, reply);
  }

  // These extensions decide later results: ":" is the character that names may not contain, and
  // the last number of the vendor's entry is the build. The order of the members matters too, as
  // the handle and `files` use the channel and must be destroyed before it.
  ScriptedSftp s{
      6, Fields("supported",
                Fields(0, 0, 0, 0, 0, "space-available", "read-directory-changes@marvoss.com"),
                "default-fs-attribs@marvoss.com", Fields(0, ":", 0), "vendor-id",
                Fields("V", "P", "1", 0x100000002ul))};
  SftpFileSystem files{*s.channel};
  const SftpHandlePointer handle = s.MakeHandle();
};

TEST_F(SftpFileSystemTest, Requests) {
  // Empty attributes of version 6: no flags, and a type byte. CopyFile is given attributes made
  // for version 3 and still has to write this form.
  const std::string none = Fields(0, uint8_t{5});
  files.CopyFile("a", "b", true, SftpAttrib(3), s.Listen());
  files.GetTempFolder(s.Listen());
  files.MakeTempFolder(SftpAttrib(6), s.Listen());
  files.GetHomeDirectory(L"ann", s.Listen());
  files.GetHomeDirectory(L"", s.Listen());
  files.SwitchUser(L"ann", L"pw", s.Listen());
  files.RevertUser(s.Listen());
  s.channel->Block(*handle, 1, 2, 3, s.Listen());
  s.channel->Unblock(*handle, 1, 2, s.Listen());
  s.channel->OpenDirectoryChanges("d", true, 1, 2, s.Listen());
  const struct {
    std::string request;
    bool needsMore;  // than a success
  } cases[] = {
      {Fields(SSH_FXP_EXTENDED, "copy-file", "a", "b", true) + none, false},
      {Fields(SSH_FXP_EXTENDED, "get-temp-folder"), true},
      {Fields(SSH_FXP_EXTENDED, "make-temp-folder") + none, true},
      {Fields(SSH_FXP_EXTENDED, "home-directory", "ann"), true},
      {Fields(SSH_FXP_REALPATH, ".", uint8_t{3}), true},
      {Fields(SSH_FXP_EXTENDED, "sftp-su@marvoss.com", Fields(false, "ann", "pw")), false},
      {Fields(SSH_FXP_EXTENDED, "sftp-su@marvoss.com", Fields(true)), false},
      {Fields(SSH_FXP_BLOCK, "h", 1ul, 2ul, 3), false},
      {Fields(SSH_FXP_UNBLOCK, "h", 1ul, 2ul), false},
      {Fields(SSH_FXP_OPENDIR, "d", true, 1, 2), true},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(s.Next(), c.request);
    s.Status(SSH_FX_OK);
    // A bare success ends an operation well only if there is nothing to return. Where a path or a
    // handle is expected, it counts as a failure.
    EXPECT_EQ(s.heard.back(), c.needsMore ? msg::SftpServerFailure : 0) << c.request;
  }
}

TEST_F(SftpFileSystemTest, Replies) {
  std::optional<SftpFileSystem::Space> space;
  files.GetSpaceAvailable("p", Keep(space));
  Answer(Fields("space-available", "p"), Fields(0ul, 0ul, 5120ul, 1024ul, 0));
  // The zero block size falls back to 512 bytes, and the zero totals to the user's share: 5120 /
  // 512 = 10 blocks and 1024 / 512 = 2 free.
  EXPECT_EQ(space.value().statistics.blocks, 10u);
  EXPECT_EQ(space->statistics.freeBlocks, 2u);

  std::optional<SftpFileSystem::Volumes> volumes;
  files.GetVolumeInformation("", Keep(volumes));
  Answer(Fields("get-volume-information@marvoss.com"), Fields("", "", "/", "", 1, 2, 3, 4, true));
  EXPECT_EQ(volumes.value().at(0).kind, 3u);

  std::optional<std::vector<SftpFileSystem::Change>> changes;
  const std::string watch = Fields("read-directory-changes@marvoss.com", "h");
  files.ReadDirectoryChanges(*handle, Keep(changes));
  // The first change carries two names and the second one, so "c" is found only if both names of
  // the first were consumed.
  Answer(watch, Fields(uint8_t{4}, "a", "b", uint8_t{1}, "c"));
  EXPECT_STREQ(changes.value().at(1).name.c_str(), "c");
  files.ReadDirectoryChanges(*handle, Keep(changes));
  // Here the second name is missing. Unlike a malformed standard reply, this fails the one request
  // and leaves the channel open, as the end of the test checks.
  Answer(watch, Fields(uint8_t{4}, "a"));
  EXPECT_EQ(s.heard.back(), msg::SftpServerFailure);

  std::optional<SftpFileSystem::Hashes> hashes;
  files.CheckFileName("f", {"md5", 1, 2, 3}, Keep(hashes));
  // An MD5 digest has 16 bytes, so 40 bytes give two digests, and the 8 left over give none.
  Answer(Fields("check-file-name", "f", "md5", 1ul, 2ul, 3), Fields("md5") + std::string(40, 'x'));
  EXPECT_EQ(hashes.value().digests.size(), 2u);
  files.CheckFileHandle(*handle, {"md5"}, Keep(hashes));
  Answer(Fields("check-file-handle", "h", "md5", 0ul, 0ul, 0), Fields("crc"));
  EXPECT_EQ(s.heard.back(), msg::AlgorithmNotSupported);
  EXPECT_FALSE(s.channel->IsClosed());
}

TEST_F(SftpFileSystemTest, TellsOfTheServer) {
  // The text of the server's information comes from message tables, which have to be loaded first.
  CarryMessages({kSftpClientMessages});
  EXPECT_NE(std::wstring(files.GetServerInformation().GetText()).find(L" 0000000100000002\n"),
            std::wstring::npos);
  EXPECT_STREQ(files.MakeValidName(L"a:b/c").c_str(), L"a_b_c");
}
