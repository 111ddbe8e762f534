/*
 * Sends file requests to the SFTP subsystem and compares the replies, the files on disk, the log
 * and the triggers. The fixture's helpers wrap client.Ask for opening, reading, writing and
 * closing, so an expectation reads as words such as "handle 0" or "status 5". Each test begins a
 * conversation in the version it needs before its first request, because the fields of a request
 * depend on the version. Slow clients are played by a stuck connection, and a full disk by a limit
 * on the file size.
 */
#include <malloc.h>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "server/actions/TriggerQueue.h"
#include "tests/server/tervoxd/sftp/SftpFixture.h"
#include "tests/support/FakeServer.h"
#include "tests/support/FileSizeLimit.h"

using namespace SSH2;

namespace {

enum OldFlags { kRead = 1, kWrite = 2, kAppend = 4, kCreate = 8, kTruncate = 16, kExclusive = 32 };

// The attributes of version 3 begin with their flags, and 0 means that nothing follows. Later
// versions always have a type byte after the flags.
const SSHPacket kNoAttributes = SftpClient::Pack(0);
const SSHPacket kNoTypedAttributes = SftpClient::Pack(0, uint8_t{1});  // since version 4

constexpr auto MakeHandle = SftpClient::MakeHandle;

struct SftpFilesTest : SftpTest {
  // Has the fields of version 3. The test for version 6 packs its own, since access and flags are
  // two numbers there.
  std::string Open(const char* name, int flags) {
    return client.Ask(SSH_FXP_OPEN, name, flags, kNoAttributes);
  }
  std::string Write(uint32_t handle, uint64_t offset, const std::string& text) {
    return client.Ask(SSH_FXP_WRITE, MakeHandle(handle), offset, text);
  }
  std::string Read(uint32_t handle, uint64_t offset, uint32_t length) {
    return client.Ask(SSH_FXP_READ, MakeHandle(handle), offset, length);
  }
  std::string CloseHandle(uint32_t handle) { return client.Ask(SSH_FXP_CLOSE, MakeHandle(handle)); }

  SftpClient client{*session};
};

}  // namespace

TEST_F(SftpFilesTest, DataGoesToFilesAndBack) {
  client.Begin(3);
  EXPECT_EQ(Open("file", kRead | kWrite | kCreate), "handle 0");
  EXPECT_EQ(Write(0, 5, " world"), "status 0");
  EXPECT_EQ(Write(0, 0, "hello"), "status 0");
  // An empty write beyond the end doesn't extend the file: it still ends at 11, as the next two
  // reads show.
  EXPECT_EQ(Write(0, 100, ""), "status 0");
  EXPECT_EQ(Read(0, 4, 100), "data o world");
  EXPECT_EQ(Read(0, 11, 1), "status 1");
  const std::string large(300'000, 'x');
  EXPECT_EQ(Write(0, 11, large), "status 0");
  // One read returns at most 255 KiB, which is 261,120 bytes, though 300,000 are there and 1 MiB
  // is asked for.
  EXPECT_EQ(Read(0, 11, 1 << 20).size(), std::string("data ").size() + 255 * 1024);
  // The flag 1 announces a size, and 2 an owner and a group.
  EXPECT_EQ(client.Ask(SSH_FXP_FSETSTAT, MakeHandle(0), 1, uint64_t{7}), "status 0");
  EXPECT_EQ(client.Ask(SSH_FXP_FSETSTAT, MakeHandle(0), 2, getuid(), getgid()), "status 0");
  EXPECT_EQ(client.Ask(SSH_FXP_FSTAT, MakeHandle(0)), "attributes");
  uint64_t size;
  // Passes over the attribute flags, which stand before the size.
  client.reply.Skip(4);
  client.reply.GetUInt64(&size);
  EXPECT_EQ(size, 7u);
  EXPECT_EQ(CloseHandle(0), "status 0");
  EXPECT_EQ(ReadTestFile(folder / "file"), "hello w");

  EXPECT_EQ(Open("file", kWrite | kAppend), "handle 0");
  EXPECT_EQ(Write(0, 0, "!"), "status 0");
  EXPECT_EQ(Read(0, 0, 1), "status 5");
  // Create and exclusive together fail because the file exists. Exclusive alone, in the next line,
  // is an invalid request and gets another status.
  EXPECT_EQ(Open("file", kRead | kCreate | kExclusive), "status 4");
  EXPECT_EQ(Open("file", kRead | kExclusive), "status 5");
  EXPECT_EQ(CloseHandle(0), "status 0");
  EXPECT_EQ(Open("file", kWrite | kTruncate), "handle 0");
  EXPECT_EQ(ReadTestFile(folder / "file"), "");
}

// A new size isn't logged after a write, as the upload has a line of its own.
TEST_F(SftpFilesTest, TheLogTellsWhoEmptiesAFileOrGivesItAway) {
  // Clears the log first, so the result tells of this request alone. Without a path it uses handle
  // 0.
  const auto setSize = [&](SftpMessage type = SSH_FXP_FSETSTAT, const char* path = nullptr) {
    log->texts.clear();
    const SSHPacket file = path ? SftpClient::Pack(path) : MakeHandle(0);
    EXPECT_EQ(client.Ask(type, file, 1, uint64_t{0}), "status 0");
    return HasLogged(" changed size of '" + (folder / "file"));
  };
  client.Begin(3);
  EXPECT_EQ(Open("file", kRead | kWrite | kCreate), "handle 0");
  EXPECT_TRUE(setSize());
  EXPECT_EQ(Write(0, 0, "text"), "status 0");
  EXPECT_FALSE(setSize());
  // The write went through the handle, so a change by path is logged all the same.
  EXPECT_TRUE(setSize(SSH_FXP_SETSTAT, "file"));
  // Giving a file to owner 0 and group 1 needs root's rights.
  EXPECT_EQ(client.Ask(SSH_FXP_FSETSTAT, MakeHandle(0), 2, 0, 1), "status 0");  // owner and group
  EXPECT_TRUE(HasLogged(" changed group on '" + (folder / "file") + "' to 'daemon'"));
}

TEST_F(SftpFilesTest, WhatCannotBeSyncedIsTold) {
  client.Begin(3);
  EXPECT_EQ(Open("file", kWrite | kCreate), "handle 0");
  EXPECT_EQ(Open("/dev/null", kWrite), "handle 1");
  EXPECT_EQ(client.AskExtended("fsync@openssh.com", MakeHandle(0)), "status 0");
  // Linux can't sync /dev/null, and the client has to hear of that failure.
  EXPECT_EQ(client.AskExtended("fsync@openssh.com", MakeHandle(1)), "status 4");
}

TEST_F(SftpFilesTest, HandlesRefuseUnsupportedAttributesInEveryVersion) {
  constexpr uint32_t kCreateTime = sftp_attr::kCreateTime, kSize = sftp_attr::kSize;
  constexpr uint8_t kRegular = 1;
  WriteTestFile(folder / "file", "text");
  client.Begin(3);
  EXPECT_EQ(Open("file", kWrite), "handle 0");
  EXPECT_EQ(client.Ask(SSH_FXP_FSETSTAT, MakeHandle(0), kSize | 0x10000, uint64_t{0}), "status 8");
  EXPECT_EQ(CloseHandle(0), "status 0");
  // A second INIT on the same channel changes the version.
  client.Begin(4);
  EXPECT_EQ(client.Ask(SSH_FXP_OPEN, "file", kWrite, 0, kRegular), "handle 0");
  EXPECT_EQ(client.Ask(SSH_FXP_FSETSTAT, MakeHandle(0), kSize | kCreateTime, kRegular, uint64_t{0},
                       uint64_t{0}),
            "status 8");
  // Both refused requests also had a size of 0. The text is still there, so the size isn't applied
  // when another attribute is refused.
  EXPECT_EQ(ReadTestFile(folder / "file"), "text");
}

TEST_F(SftpFilesTest, HandlesAreUsedAgain) {
  client.Begin(3);
  WriteTestFile(folder / "file", "");
  EXPECT_EQ(Open("file", kRead), "handle 0");
  EXPECT_EQ(Open("file", kRead), "handle 1");
  EXPECT_EQ(client.Ask(SSH_FXP_OPENDIR, "."), "handle 2");
  EXPECT_EQ(CloseHandle(0), "status 0");
  EXPECT_EQ(CloseHandle(0), "status 5");
  // The number 0 is free again and is given out before a new one.
  EXPECT_EQ(Open("file", kRead), "handle 0");

  EXPECT_EQ(Read(2, 0, 1), "status 5");  // a directory
  EXPECT_EQ(client.Ask(SSH_FXP_READDIR, MakeHandle(1)), "status 5");
  EXPECT_EQ(client.AskExtended("text-seek", MakeHandle(1), uint64_t{0}), "status 5");
  // The data of a refused write has to be passed over too, or the requests after it would be
  // misread.
  EXPECT_EQ(Write(9, 0, "data that nobody takes"), "status 5");
  EXPECT_EQ(client.Ask(SSH_FXP_WRITE, std::string(200, 'x'), uint64_t{0}, "text"), "status 5");
  // Handle 0 is open at this point, but a handle has four bytes, so eight zero bytes don't name
  // it.
  EXPECT_EQ(client.Ask(SSH_FXP_CLOSE, std::string(8, '\0')), "status 5");
  EXPECT_EQ(CloseHandle(1), "status 0");
}

TEST_F(SftpFilesTest, TellsOfDataThatWasNotWritten) {
  client.Begin(3);
  EXPECT_EQ(Open("file", kWrite | kCreate), "handle 0");
  {
    const FileSizeLimit limit(50'000);
    // Half of the data fits below the limit. The write counts as failed as a whole, but the handle
    // can still be used.
    EXPECT_EQ(Write(0, 0, std::string(100'000, 'x')), "status 4");
    EXPECT_EQ(Write(0, 0, "hello"), "status 0");
  }
  // Less came than was announced.
  EXPECT_EQ(client.Ask(SSH_FXP_WRITE, MakeHandle(0), uint64_t{0}, SftpClient::Pack(100, "abc")),
            "status 5");
  // Of the 100 bytes announced, seven came: the length of "abc" and its letters. Had they been
  // written, the file would no longer begin with "hello".
  EXPECT_EQ(ReadTestFile(folder / "file").substr(0, 6), "hellox");
}

TEST_F(SftpFilesTest, OpensAsLaterVersionsAskFor) {
  client.Begin(6);
  WriteTestFile(folder / "file", "one\ntwo\nthree");
  const auto open = [&](uint32_t access, uint32_t flags, const SSHPacket& attributes) {
    return client.Ask(SSH_FXP_OPEN, "file", access, flags, attributes);
  };
  // The low three bits tell how to open: 0 makes a new file, 2 opens an existing one, and 5 isn't
  // defined.
  EXPECT_EQ(open(1, 5, kNoTypedAttributes), "status 8");
  EXPECT_EQ(open(1, 0x42, kNoTypedAttributes), "status 8");
  EXPECT_EQ(open(1, 2, SftpClient::Pack(0x10, uint8_t{1}, uint64_t{0})), "status 8");
  EXPECT_EQ(open(1, 0, kNoTypedAttributes), "status 11");
  EXPECT_EQ(client.Ask(SSH_FXP_OPEN, ".", 2, 2, kNoTypedAttributes), "status 24");

  EXPECT_EQ(open(1, 0x22, kNoTypedAttributes), "handle 0");  // as text
  EXPECT_EQ(client.AskExtended("text-seek", MakeHandle(0), uint64_t{1}), "status 0");
  EXPECT_EQ(Read(0, 0, 3), "data two");
  EXPECT_EQ(client.AskExtended("text-seek", MakeHandle(0), uint64_t{3}), "status 1");

  constexpr uint32_t kGenericRead = 0x80000000;
  EXPECT_EQ(open(kGenericRead, 2, kNoTypedAttributes), "handle 1");
  // Without the text flag the offset counts again. The generic bit for reading works just as the
  // plain 1 does.
  EXPECT_EQ(Read(1, 0, 3), "data one");
}

TEST_F(SftpFilesTest, ListsDirectories) {
  for (int i = 0; i < 120; ++i) WriteTestFile(folder / ("file" + std::to_string(i)), "text");
  for (const uint32_t version : {3, 6}) {
    SftpClient lister(*session);
    lister.Begin(version);
    lister.Ask(SSH_FXP_OPENDIR, ".");
    std::set<std::string> names;
    bool isLast = false;
    while (lister.Ask(SSH_FXP_READDIR, MakeHandle(0)) != "status 1") {
      EXPECT_FALSE(isLast);
      SSHPacket& reply = lister.reply;
      // Ask has already read the number of names and the first name. Position 5 is behind the type
      // byte and the id, so the loop sees the whole list.
      reply.SetReadPosition(5);
      uint32_t count;
      VString name, line;
      reply.GetUInt32(&count);
      EXPECT_LE(count, 100u);
      for (; count > 0; --count) {
        reply.GetString(name);
        // In version 3 each name is followed by a line in the style of ls.
        if (version == 3) reply.GetString(line);
        if (version == 3 && name == "file7") {
          EXPECT_EQ(line.Left(10), "-rw-r--r--");
        }
        SftpAttrib attributes(version);
        EXPECT_TRUE(attributes.Decode(reply));
        EXPECT_FALSE(attributes.Has(sftp_attr::kAllocationSize));  // which lftp misreads
        names.insert(name.c_str());
      }
      // Version 6 may end the list with a flag that says whether it is complete. After a true one,
      // the next request must get status 1.
      if (reply.GetRemaining() > 0) reply.GetBoolean(&isLast);
    }
    // The 120 files and the entries "." and ".." make 122, which takes more than one reply of at
    // most 100 names.
    EXPECT_EQ(names.size(), 122u);
    EXPECT_EQ(isLast, version == 6);
    EXPECT_EQ(lister.Ask(SSH_FXP_OPENDIR, ".", true, 1, 1), "status 8");  // to watch for changes
  }
}

TEST_F(SftpFilesTest, RefusesToReadWhenMuchIsUnsent) {
  client.Begin(3);
  WriteTestFile(folder / "file", std::string(100'000, 'x'));
  Open("file", kRead);
  // The first read leaves 100,000 bytes unsent, which is below the limit, so the second is still
  // served. With 200,000 waiting the other three are refused, and the total stays between 200,000
  // and 250,000 bytes.
  session->config->SFTPSendQueueByteLimit.SetValue(150'000);
  client.connection.isStuck = true;
  std::string requests;
  for (int i = 0; i < 5; ++i) {
    requests += SftpClient::MakeRecord(SSH_FXP_READ, i, MakeHandle(0), uint64_t{0}, 100'000);
  }
  client.Send(requests);
  client.connection.Unstick();
  // The first two reads got all their data.
  EXPECT_LT(client.connection.data.size(), 250'000u);
  EXPECT_GT(client.connection.data.size(), 200'000u);
}

// If the file can't be opened, that counts as a failed transfer.
TEST_F(SftpFilesTest, FailedOpensRunTriggers) {
  FakeServer server;
  // The triggers start child processes, which need a process loop. It is set for the whole
  // process, so the end of the test takes it back.
  SetProcessLoop(MakeObject<VSelector>().Get(), nullptr);
  session->triggerQueue = MakeObject<TriggerQueue>();
  const std::string output = folder / "output";
  WriteTestFile(folder / "config",
                "UploadFailedCommand sh -c \"echo up $ErrorCode >> " + output + "\"\n" +
                    "DownloadFailedCommand sh -c \"echo down $ErrorCode >> " + output + "\"\n");
  VReportMessageParams error;
  ASSERT_TRUE(session->config->Load(VUnicodeString((folder / "config").c_str()).c_str(), error));

  const auto takeOutput = [&] {
    while (server.ReapChild()) continue;
    const std::string text = ReadTestFile(output);
    std::filesystem::remove(output);
    return text;
  };
  client.Begin(3);
  EXPECT_EQ(Open("missing", kRead), "status 2");
  EXPECT_EQ(takeOutput(), "down 2\n");
  // Opening for writing counts as an upload, and opening for reading as a download.
  EXPECT_EQ(Open("config", kWrite | kCreate | kExclusive), "status 4");
  // The command gets the system's error number, here 17 for EEXIST, while the client gets an SFTP
  // status. For the missing file both happen to be 2.
  EXPECT_EQ(takeOutput(), "up 17\n");
  EXPECT_EQ(client.Ask(SSH_FXP_OPEN, "new", kWrite | kCreate), "status 5");  // no attributes
  EXPECT_TRUE(takeOutput().starts_with("up "));
  SetProcessLoop(nullptr, nullptr);
}

// The client asks for much, gets short answers and doesn't read them.
TEST_F(SftpFilesTest, ShortAnswersWaitInLittleMemory) {
  client.Begin(3);
  WriteTestFile(folder / "file", "x");
  Open("file", kRead);
  client.connection.isStuck = true;
  // glibc counts large blocks, which it maps separately, in hblkhd and not in uordblks, so both
  // are needed.
  const auto measure = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
  const size_t before = measure();
  for (int i = 0; i < 1000; ++i) {
    client.Send(SftpClient::MakeRecord(SSH_FXP_READ, i, MakeHandle(0), uint64_t{0}, 100'000));
  }
  // If each waiting answer kept room for the 100,000 bytes asked for, 1000 of them would take 100
  // MB.
  EXPECT_LT(measure(), before + 5'000'000);
  client.connection.Unstick();
  // An answer has 14 bytes: 4 for the length, 1 for the type, 4 for the id, 4 for the length of
  // the data and 1 of data.
  EXPECT_EQ(client.connection.data.size(), 14'000u);
}

TEST_F(SftpFilesTest, ClosesWhatTheClientLeavesOpen) {
  WriteTestFile(folder / "config", "LogoutCommand true\n");  // may name the transferred files
  VReportMessageParams error;
  ASSERT_TRUE(session->config->Load(VUnicodeString((folder / "config").c_str()).c_str(), error));
  session->config->FireFileTriggersOnError.SetValue(false);
  client.Begin(3);
  Open("file", kWrite | kCreate);
  Write(0, 0, "half of it");
  client.connection.Receive(SSH_MSG_CHANNEL_CLOSE, 0);
  // The upload broke off with its handle open, so it counts as failed. The list is filtered when
  // it is asked for, and the same transfer appears once the setting includes failures.
  EXPECT_TRUE(session->transferredFiles.GetUploadedFiles(*session->config).empty());
  session->config->FireFileTriggersOnError.SetValue(true);
  EXPECT_EQ(session->transferredFiles.GetUploadedFiles(*session->config).size(), 1u);
}
