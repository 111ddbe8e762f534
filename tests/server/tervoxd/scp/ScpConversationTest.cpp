/*
 * Plays the client's part of an scp conversation against the real subsystem on a simulated
 * connection. The fixture registers a session channel type and an scp command, Run opens a channel
 * and starts the command on it, Say delivers the client's bytes, and Hear and IsClosed look at
 * what the server has sent. Run has to come before Say and Widen, which address the channel that
 * it opens. Downloads use -f and uploads -t, and the tests compare protocol bytes, files on disk
 * and the behaviour with a small window or a stuck connection.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "server/session/ChannelTypeNames.h"
#include "server/tervoxd/channels/SessionChannelUnix.h"
#include "server/tervoxd/channels/SubsystemRegistry.h"
#include "server/tervoxd/scp/ScpMessages.h"
#include "server/tervoxd/scp/ScpSubsystem.h"
#include "server/vfs/VfsMessages.h"
#include "tests/ssh/connection/FakeConnection.h"
#include "tests/support/FakeSession.h"
#include "tests/support/FileSizeLimit.h"
#include "tests/support/TemporaryFolder.h"

// A client whose every byte is sent by the test. Relative paths begin in `folder`.
class ScpConversationTest : public testing::Test {
 protected:
  ScpConversationTest() {
    using namespace SSH2;
    CarryMessages({kPlatformMessages, kVfsMessages, kScpMessages});
    user->home = VUnicodeString(folder.GetPath().c_str());
    SetServerConfig(session->config);
    connection.debugLevel = 0;
    connection.service->RegisterChannelType(
        "session", [this](ITransportSink*, IPacketPump& pump, IChannelProcessor& channel) {
          const auto sink = MakeObject<SessionChannelUnix>(*session, pump, channel);
          channel.SetSink(sink.Get());
          return VUnknownPointer<IChannelSink>(sink);
        });
    RegisterExecCommand("scp", [this](IPacketPump& pump, IChannelProcessor& channel, bool wantReply,
                                      const VUnicodeString& commandLine) {
      const auto subsystem = MakeObject<ScpSubsystem>(*session, pump, channel);
      // The request is answered before the subsystem starts, because Start may send data at once:
      // an upload begins with a zero byte from the server.
      channel.SendSuccess(wantReply);
      subsystem->Start(commandLine);
      return VUnknownPointer<IChannelSink>(subsystem);
    });
  }
  // The config belongs to the session, which is destroyed with the members after this body has
  // run, so it is withdrawn first.
  ~ScpConversationTest() override { SetServerConfig(nullptr); }

  // The client calls the channel 7 and the server calls it 0. That is why the client's messages
  // carry 0 and the server's close reads "close 7". The window is the number of bytes that the
  // server may send before a Widen.
  void Run(const char* command, uint32_t window = 1 << 30) {
    connection.Receive(SSH2::SSH_MSG_CHANNEL_OPEN, "session", 7, window, 32768);
    connection.Receive(SSH2::SSH_MSG_CHANNEL_REQUEST, 0, "exec", true, command);
  }
  void Say(std::string_view text) { connection.Receive(SSH2::SSH_MSG_CHANNEL_DATA, 0, text); }
  void Widen(uint32_t window) {
    connection.Receive(SSH2::SSH_MSG_CHANNEL_WINDOW_ADJUST, 0, window);
  }
  // Empties the buffer, so each call returns just what has come since the previous one.
  std::string Hear() { return std::exchange(connection.data, {}); }
  bool IsClosed() {
    const SSH2::Lines sent = connection.TakeSent();
    return std::ranges::find(sent, "close 7") != sent.end();
  }

  const TemporaryFolder folder;
  const VUnknownPointer<FakeUser> user = MakeObject<FakeUser>();
  // Members are initialized in the order of their declaration, so user has to stand before
  // session, which is made from it.
  const VUnknownPointer<FakeSession> session = MakeObject<FakeSession>(user);
  SSH2::FakeConnection connection;
};

using namespace std::string_literals;
// The suffix keeps the zero byte. Without it, the literal would end at the zero and give an empty
// string.
static const std::string kOk = "\0"s;

TEST_F(ScpConversationTest, AFileThatShrinksIsFilledUpAndReported) {
  WriteTestFile(folder / "a", "hello");
  WriteTestFile(folder / "b", "next");
  // The slash after b doesn't keep the plain file b from being sent.
  Run("scp -f a b/");
  Say(kOk);
  EXPECT_EQ(Hear(), "C0644 5 a\n");
  // The size 5 is already announced, but the data waits for the client's answer to that line, so
  // the file can be cut in between.
  std::filesystem::resize_file(folder / "a", 2);
  Say(kOk);
  const std::string heard = Hear();
  // Five bytes were promised and two are left, so three zero bytes fill the gap. Then comes byte
  // 1, which begins an error message, in place of the zero byte that ends a good file.
  EXPECT_EQ(heard.substr(0, 6), "he\0\0\0\1"s);
  EXPECT_NE(heard.find("error transmitting 'a'"), std::string::npos) << heard;
  Say(kOk);
  EXPECT_EQ(Hear(), "C0644 4 b\n");
}

TEST_F(ScpConversationTest, AnswersMayComeAheadAndDataWaitsForTheWindow) {
  const std::string text(100'000, 'x');
  WriteTestFile(folder / "a", text);
  WriteTestFile(folder / "b", "");
  Run("scp -f a b", 1000);
  // The client reports that it can't write «a». The server's answer must not get into the data.
  Say(kOk + kOk + "\1no room\n" + kOk + kOk + kOk);
  std::string heard = Hear();
  // The header and the first part of the data use up the window of 1000 exactly. The rest, with
  // all that the early answers lead to, comes after Widen.
  EXPECT_EQ(heard.size(), 1000u);
  Widen(1 << 20);
  heard += Hear();
  const std::string file = "C0644 100000 a\n" + text + kOk;
  EXPECT_EQ(heard.substr(0, file.size()), file);
  EXPECT_EQ(heard.substr(file.size(), 6), "\1scp: ");
  EXPECT_TRUE(heard.ends_with("\nC0644 0 b\n\0"s)) << heard.substr(file.size());
  EXPECT_TRUE(IsClosed());
}

TEST_F(ScpConversationTest, NoMoreIsReadThanTheConnectionTakes) {
  constexpr size_t kSize = 10 << 20;
  WriteTestFile(folder / "a", std::string(kSize, 'x'));
  Run("scp -f a");
  Say(kOk);
  connection.isStuck = true;
  Say(kOk);
  // Whatever the server reads from now on is missing and gets filled up with zero bytes. Counting
  // x therefore tells how much it had read while the connection was stuck, and the total still
  // exceeds 10 MiB.
  std::filesystem::resize_file(folder / "a", 0);
  connection.Unstick();
  const std::string heard = Hear();
  const size_t read = std::ranges::count(heard, 'x');
  EXPECT_GT(read, 0u);
  EXPECT_LT(read, 1u << 20);
  EXPECT_GT(heard.size(), kSize);
}

TEST_F(ScpConversationTest, AClientMayLeaveInTheMiddle) {
  WriteTestFile(folder / "a", std::string(1 << 20, 'x'));
  Run("scp -f a");
  Say(kOk);
  connection.isStuck = true;
  Say(kOk);
  connection.Receive(SSH2::SSH_MSG_CHANNEL_CLOSE, 0);
  connection.Unstick();
  EXPECT_TRUE(IsClosed());
  EXPECT_LT(Hear().size(), 1u << 20);
}

// "a?" matches a2 as written, so A1 is left out. "b?" matches nothing as written, so B1 is taken.
TEST_F(ScpConversationTest, PatternsIgnoreCaseOnlyWhereNothingElseMatches) {
  for (const char* name : {"A1", "a2", "B1"}) WriteTestFile(folder / name, "");
  Run("scp -f a? b?");
  // One answer starts the transfer, and each of the two files needs one for its header and one for
  // its end: 1 + 2 * 2 = 5.
  for (int i = 0; i < 5; ++i) Say(kOk);
  EXPECT_EQ(Hear(), "C0644 0 a2\n\0C0644 0 B1\n\0"s);
  EXPECT_TRUE(IsClosed());
}

TEST_F(ScpConversationTest, ItsChannelIsCalledScp) {
  Run("scp -t .");
  const VUnicodeString type(connection.service->GetChannels().at(0)->GetSink()->GetChannelType());
  EXPECT_STREQ(GetChannelTypeDisplayName(type.c_str()), L"SCP");
}

TEST_F(ScpConversationTest, EveryStepOfAnUploadHasOneAnswer) {
  Run("scp -qr -l 100 -p -t .");
  EXPECT_EQ(Hear(), kOk);
  // A header or a text in pieces gets no answer until it is complete, and data gets none until the
  // client's closing zero byte. Two steps in one packet get two answers. An error after the three
  // bytes of "bad" is reported once its line ends.
  for (const auto& [said, answer] : std::initializer_list<std::pair<std::string, std::string>>{
           {"T1000000000 0 1000000001 0\n", kOk},
           {"D0500 0 sub\n", kOk},
           {"C06", ""},
           {"00 5 a\n", kOk},
           {"hel", ""},
           {"lo", ""},
           {kOk, kOk},
           {"C0644 0 empty\n" + kOk, kOk + kOk},
           {"C0644 3 bad\n", kOk},
           {"\0\0\0\1can't "s, ""},
           {"read\n",
            "\1scp: 00007: Error reported from client during upload of './sub/bad': "
            "can't read \n"},
           {"\1nothing comes of this\n", ""},
           {"E\n", kOk},
       }) {
    Say(said);
    EXPECT_EQ(Hear(), answer) << said;
  }
  EXPECT_EQ(ReadTestFile(folder / "sub/a"), "hello");
  struct stat status;
  stat((folder / "sub").c_str(), &status);
  EXPECT_EQ(status.st_mode & 0777, 0500u);
  // Creating files in the folder changes its time, so this value shows that the time was set after
  // the last of them.
  EXPECT_EQ(status.st_mtime, 1000000000);
  EXPECT_EQ(status.st_atime, 1000000001);
  EXPECT_FALSE(IsClosed());
  // The first E has left sub, so this one leaves the target itself and ends the transfer.
  Say("E\n");
  EXPECT_TRUE(IsClosed());
}

// If a user copies a file onto itself, the client still reads it during the upload. An upload that
// breaks off leaves the rest, as another client may have stored the file anew meanwhile.
TEST_F(ScpConversationTest, AFileKeepsItsContentUntilItIsWrittenOver) {
  const std::string path = folder / "a", old = "old content";
  // Three bytes are sent in both rounds. With size 3 they are the whole file, so the old rest is
  // cut off and the time is set. With size 5 the upload breaks off two bytes short, and neither
  // happens.
  for (const std::string size : {"3", "5"}) {
    WriteTestFile(path, old);
    Run("scp -p -t a");
    Say("T1000000000 0 1000000001 0\nC0644 " + size + " a\n");
    EXPECT_EQ(ReadTestFile(path), old);
    Say("new");
    EXPECT_EQ(ReadTestFile(path), "new content");
    if (size == "3") Say(kOk);
    connection.Receive(SSH2::SSH_MSG_CHANNEL_CLOSE, 0);
    EXPECT_EQ(ReadTestFile(path), size == "3" ? "new" : "new content");
    struct stat status;
    stat(path.c_str(), &status);
    EXPECT_EQ(status.st_mtime == 1000000000, size == "3");
  }

  WriteTestFile(path, old);
  // The limit has to come after WriteTestFile, whose 11 bytes wouldn't fit. Of "fresh" just "fre"
  // can be written, and the old content stays behind it.
  const FileSizeLimit disk(3);
  Run("scp -t a");
  Say("C0644 5 a\nfresh");
  connection.Receive(SSH2::SSH_MSG_CHANNEL_CLOSE, 0);
  EXPECT_EQ(ReadTestFile(path), "fre content");
}

// A client that sends requests but doesn't read the answers must not fill the memory.
TEST_F(ScpConversationTest, AnswersThatNobodyTakesEndTheTransfer) {
  // The folder is missing, so the requests bring error messages, which soon exceed the window of
  // 100 bytes and pile up. The bound of 100,000 keeps the loop finite if the server never closes.
  Run("scp -t missing/a", 100);
  int asked = 0;
  while (!IsClosed() && ++asked < 100'000) Say("C0644 1 a\n");
  EXPECT_LT(asked, 100'000);
}

// The client sends its first byte before it reads, and needs a window for that.
TEST_F(ScpConversationTest, ARefusedCommandHasAnOpenWindow) {
  Run("scp -x -t a");
  const SSH2::Lines sent = connection.TakeSent();
  EXPECT_NE(std::ranges::find(sent, "adjust 7 65536"), sent.end());
  // Byte 2 begins a fatal error, whereas the transfer may go on after byte 1.
  EXPECT_TRUE(Hear().starts_with("\2scp: "));
}
