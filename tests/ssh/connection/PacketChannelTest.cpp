/*
 * Checks how PacketChannel cuts a channel's byte stream into length-prefixed records, and how it
 * queues records for the peer. A Session opens one channel over a FakeConnection; bytes fed to it
 * come out as entries in User::heard, and what the channel sends is read back as lines with
 * TakeSent. The onRecord callback runs in the middle of a delivery, which lets tests pause, throw,
 * answer or move the clock at that point. The end of the channel goes into the same list as the
 * records, so their order is tested too.
 */
#include "ssh/connection/PacketChannel.h"

#include <gtest/gtest.h>

#include "tests/ssh/connection/FakeConnection.h"
#include "tests/support/TestClock.h"

using namespace SSH2;

namespace {

// The four bytes of the length and two of the text. A record "w!" is thus all header, and an empty
// record is shorter than a header.
constexpr size_t kHeaderSize = 6;

// "one" becomes the seven bytes 0 0 0 3 o n e.
std::string MakeRecord(std::string_view text) {
  SSHPacket record;
  record.PutString(text);
  return {record.GetView().begin(), record.GetView().end()};
}

// Remembers what it hears. Records that begin with "w" are streamed.
class User final : public VUnknown<IPacketChannelSink> {
 public:
  void OnPacket(SSHPacket& record) override {
    SSHPacket::Bytes text;
    record.GetStringInPlace(&text);
    // Noted before the callback runs, so a record whose callback throws or pauses is still in the
    // list.
    heard.emplace_back(text.begin(), text.end());
    if (onRecord) onRecord();
  }
  // Byte 4 is the first one behind the length.
  bool IsStreamed(SSHPacket& header) override { return header.GetView()[4] == 'w'; }
  void OnStreamHeader(SSHPacket& header) override {
    // With a header of six bytes, "write this" starts as "<wr"; OnStreamData appends the rest to
    // this same entry and OnStreamEnd closes it with '>'.
    heard.push_back('<' + std::string(header.GetView().begin() + 4, header.GetView().end()));
  }
  void OnStreamData(SSHPacket::Bytes data, SSHPacket&) override {
    heard.back().append(data.begin(), data.end());
  }
  void OnStreamEnd() override { heard.back() += '>'; }

  void OnClose(const IReportMessageParams& reason) override {
    heard.push_back("closed");
    error = reason.GetMessageId();
  }
  void OnWindowAdjust() override {}
  void OnChannelReceive(SSHPacket::Bytes, SSHPacket&) override {}
  void OnExtendedData(uint32_t, SSHPacket::Bytes, SSHPacket&) override {}
  void OnEof() override {}
  void OnOpenRequest(SSHPacket&) override {}
  void OnOpenConfirmation() override {}
  void OnOpenFailure(uint32_t, const wchar_t*, const char*) override {}
  void OnRequest(const char*, bool, SSHPacket&) override {}
  void OnRequestFailure() override {}
  void OnRequestSuccess() override {}
  VString GetChannelType() const override { return "test"; }

  std::function<void()> onRecord;
  Lines heard;
  uint32_t error = 0;
};

// An open channel; the peer's number for it is 7.
struct Session {
  // The sink is set before the channel opens, so that no event is missed. The peer's confirmation
  // names our channel 0 and its own 7, and the final TakeSent drops the "open" line, so tests see
  // only what comes later. The default windows are large enough to stay out of the way.
  explicit Session(uint32_t peerWindow = 1 << 30, uint32_t window = 1 << 20) {
    packets->SetSink(user.Get());
    channel->SendPacket(channel->Open("session", window, 32'768));
    connection.Receive(SSH_MSG_CHANNEL_OPEN_CONFIRMATION, 0, 7, peerWindow, 32'768);
    connection.TakeSent();
  }

  void Receive(std::string_view data) { connection.Receive(SSH_MSG_CHANNEL_DATA, 0, data); }
  // The size is that of the whole record with its length field, so it must be at least 4. The zero
  // only holds the place of the length, which is filled in on the way out: 10 bytes arrive as
  // MakeRecord("xxxxxx").
  void Send(size_t size, IQueueProgress* progress = nullptr) {
    const auto record = MakeObject<SSHPacket>();
    record->PutUInt32(0);
    record->PutBytes(std::string(size - 4, 'x').data(), size - 4);
    packets->QueuePacket(record, progress);
  }

  // Comes first, since the channel and the packet channel are built on it and must be destroyed
  // before it.
  FakeConnection connection;
  const ChannelPointer channel = CreateChannelProcessor(connection);
  const VUnknownPointer<PacketChannel> packets =
      MakeObject<PacketChannel>(connection, *channel, /*closesWithExitStatus=*/true);
  const VUnknownPointer<User> user = MakeObject<User>();
};

}  // namespace

TEST(PacketChannel, CutsRecordsHoweverTheyArrive) {
  // The line of text before the first record is passed over; it is neither heard nor taken for a
  // broken record.
  const std::string stream = "Welcome!\n" + MakeRecord("one") + MakeRecord("") +
                             MakeRecord("write this") + MakeRecord("w!") +
                             MakeRecord("a longer one");
  // The stream has 56 bytes. Pieces of 1 and 3 split lengths and headers, the first piece of 10
  // holds the text line and one byte of a length, and 1000 brings all at once.
  for (const size_t size : {1, 3, 10, 1000}) {
    SCOPED_TRACE(size);
    Session session;
    session.packets->EnableStreaming(kHeaderSize);
    for (size_t i = 0; i < stream.size(); i += size) session.Receive(stream.substr(i, size));
    EXPECT_EQ(session.user->heard, (Lines{"one", "", "<write this>", "<w!>", "a longer one"}));
  }
}

TEST(PacketChannel, EndsWhenARecordCannotBeRead) {
  // The lengths are 16,777,216 and 65,537. The second could pass in a streamed record, but this
  // one starts with "x" and would have to be kept whole. The third case below has a stray byte,
  // which shifts the next length to 0x78000000.
  const std::string tooLong = {1, 0, 0, 0, 'x'}, tooLongToKeep = {0, 1, 0, 1, 'x', 'x'};
  for (const std::string& broken : {tooLong, tooLongToKeep, "x" + MakeRecord("two")}) {
    Session session;
    session.packets->EnableStreaming(kHeaderSize);
    session.Receive(MakeRecord("one") + broken + MakeRecord("three"));
    session.Receive(MakeRecord("four"));
    EXPECT_EQ(session.connection.TakeSent(), (Lines{"close 7"}));
    session.connection.Receive(SSH_MSG_CHANNEL_CLOSE, 0);
    EXPECT_EQ(session.user->heard, (Lines{"one", "closed"}));
    EXPECT_EQ(session.user->error, msg::ChannelProtocolError);
    EXPECT_EQ(session.packets->GetChannel(), nullptr);
  }

  // A record that the channel's user can't read ends it as well, also if the record had to wait.
  Session session;
  // The record is delivered from ResumeInput here, outside the catch in FakeConnection::Receive,
  // so the channel itself has to deal with the exception.
  session.user->onRecord = [] { throw SSHPacketError(); };
  session.packets->PauseInput();
  session.Receive(MakeRecord("one") + MakeRecord("two"));
  session.packets->ResumeInput();
  // There is no "closed" yet, because the peer has not answered the close.
  EXPECT_EQ(session.user->heard, (Lines{"one"}));
  EXPECT_EQ(session.connection.TakeSent(), (Lines{"close 7"}));
}

TEST(PacketChannel, PausedInputHoldsBackAllThatFollows) {
  // The records add up to 150,023 bytes, which fit in this window without an adjustment.
  Session session(1 << 30, /*window=*/200'000);
  User& user = *session.user;
  // Each record pauses the input again, so one ResumeInput lets just one through. A streamed
  // record doesn't run this callback, which is why the last call brings both the written record
  // and the close.
  user.onRecord = [&] { session.packets->PauseInput(); };
  session.packets->EnableStreaming(kHeaderSize);
  const std::string large(60'000, 'x'), written = 'w' + std::string(90'000, 'x');
  session.Receive(MakeRecord("one") + MakeRecord("two"));
  session.Receive(MakeRecord(large));
  session.Receive(MakeRecord(written));
  session.connection.Receive(SSH_MSG_CHANNEL_CLOSE, 0);
  EXPECT_EQ(user.heard, (Lines{"one"}));
  session.packets->ResumeInput();
  EXPECT_EQ(user.heard, (Lines{"one", "two"}));
  session.packets->ResumeInput();
  EXPECT_EQ(user.heard, (Lines{"one", "two", large}));
  session.packets->ResumeInput();
  EXPECT_EQ(user.heard, (Lines{"one", "two", large, '<' + written + '>', "closed"}));
  EXPECT_EQ(user.error, 0u);
}

TEST(PacketChannel, AcknowledgesAThirdOfTheWindowOnceItIsRead) {
  // The clock stands still, so that a slow test run can't cause an adjustment by time.
  TestClock clock(1'000'000 * kFileTimeSecond);
  Session session(1 << 30, /*window=*/30'000);
  const std::string record = MakeRecord(std::string(9'996, 'x'));
  session.Receive(record);
  EXPECT_EQ(session.connection.TakeSent(), Lines());
  // The first record is 10,000 bytes, exactly a third of the window, and not yet enough. One more
  // byte is.
  session.Receive(record.substr(0, 1));
  EXPECT_EQ(session.connection.TakeSent(), (Lines{"adjust 7 10001"}));

  session.packets->PauseInput();
  session.Receive(record.substr(1));
  session.Receive(record);
  EXPECT_EQ(session.connection.TakeSent(), Lines());
  // While paused, 9,999 + 10,000 bytes have come in without being acknowledged, since nobody has
  // read them.
  session.packets->ResumeInput();
  EXPECT_EQ(session.connection.TakeSent(), (Lines{"adjust 7 19999"}));

  // And each second, as clients may end a connection over which nothing comes.
  clock.Set(1'000'001 * kFileTimeSecond);
  session.Receive(record.substr(0, 1000));
  EXPECT_EQ(session.connection.TakeSent(), (Lines{"adjust 7 1000"}));
  // Another 9,000 bytes within the same second are less than a third, so they wait.
  session.Receive(record.substr(1000));
  EXPECT_EQ(session.connection.TakeSent(), Lines());
}

TEST(PacketChannel, SendsRecordsAsTheWindowAllows) {
  Session session(/*peerWindow=*/32'768);
  session.Send(100'000);
  session.Send(10);
  // Both pieces together use up the window: 32,718 + 50 = 32,768.
  EXPECT_EQ(session.connection.TakeSent(), (Lines{"data 7 [32718]", "data 7 [50]"}));
  EXPECT_EQ(session.packets->GetQueuedBytes(), 100'010 - 32'768u);
  session.connection.Receive(SSH_MSG_CHANNEL_WINDOW_ADJUST, 0, 1 << 20);
  EXPECT_EQ(session.packets->GetQueuedBytes(), 0u);
  EXPECT_EQ(session.connection.data, MakeRecord(std::string(99'996, 'x')) + MakeRecord("xxxxxx"));
}

// A client may ask for a whole file at once, and read it slowly.
TEST(PacketChannel, LetsRequestsWaitWhileMuchIsUnsent) {
  constexpr size_t kRequests = 100, kAnswerSize = 100'000;
  Session session;
  session.user->onRecord = [&] { session.Send(kAnswerSize); };
  // The peer's window has room for all answers, so only the stuck connection keeps them queued.
  session.connection.isStuck = true;
  for (size_t i = 0; i < kRequests; ++i) session.Receive(MakeRecord("read"));
  EXPECT_GT(session.user->heard.size(), 1u);
  EXPECT_LT(session.packets->GetQueuedBytes(), 50 * kAnswerSize);
  // The EOF arrives while requests still wait; each of them must be answered before the close.
  session.connection.Receive(SSH_MSG_CHANNEL_EOF, 0);
  session.connection.Unstick();
  EXPECT_EQ(session.user->heard.size(), kRequests);
  EXPECT_EQ(session.connection.data.size(), kRequests * kAnswerSize);
  EXPECT_EQ(session.connection.TakeSent().back(), "close 7");
}

// After the peer's EOF the channel closes, but not before the last answer has gone out.
TEST(PacketChannel, ClosesWhenAllIsAnswered) {
  const Lines kEnd = {"request 7 exit-status no", "close 7"};
  Session idle;
  idle.connection.Receive(SSH_MSG_CHANNEL_EOF, 0);
  EXPECT_EQ(idle.connection.TakeSent(), kEnd);

  Session late;
  // Nothing is queued, but an answer is still due, so the EOF alone must not end the channel.
  late.packets->DeferReply();
  late.connection.Receive(SSH_MSG_CHANNEL_EOF, 0);
  EXPECT_EQ(late.connection.TakeSent(), Lines());
  late.packets->EndDeferral();
  EXPECT_EQ(late.connection.TakeSent(), kEnd);

  Session busy(/*peerWindow=*/10);
  busy.user->onRecord = [&] { busy.packets->PauseInput(); };
  busy.Receive(MakeRecord("one") + MakeRecord("two"));
  busy.connection.Receive(SSH_MSG_CHANNEL_EOF, 0);
  // The first answer fills the window of 10 bytes. Resuming then delivers "two", whose answer
  // stays in the queue and holds up the end until the window grows.
  for (int i = 0; i < 2; ++i) {
    busy.Send(10);
    busy.packets->ResumeInput();
  }
  EXPECT_EQ(busy.user->heard, (Lines{"one", "two"}));
  EXPECT_EQ(busy.connection.TakeSent().size(), 1u);
  busy.connection.Receive(SSH_MSG_CHANNEL_WINDOW_ADJUST, 0, 10);
  const Lines sent = busy.connection.TakeSent();
  ASSERT_EQ(sent.size(), 3u);
  EXPECT_EQ(Lines(sent.begin() + 1, sent.end()), kEnd);
  // Once closed, the channel discards what it is given instead of queueing it.
  busy.Send(10);
  EXPECT_EQ(busy.packets->GetQueuedBytes(), 0u);
}

TEST(PacketChannel, AsksBeforeARecordIsSentAndTellsOfEachPiece) {
  struct Progress : VUnknown<IQueueProgress> {
    bool OnStarting() override {
      heard += '?';
      return isWanted;
    }
    void OnSent() override { heard += '.'; }
    bool isWanted = true;
    std::string heard;
  };
  const auto sent = MakeObject<Progress>(), dropped = MakeObject<Progress>();
  Session session(/*peerWindow=*/10);
  session.Send(20, sent.Get());
  session.Send(30, dropped.Get());
  session.Send(5);
  // Changed after queueing and still respected, as the question is asked only when the record's
  // turn comes.
  dropped->isWanted = false;
  session.connection.Receive(SSH_MSG_CHANNEL_WINDOW_ADJUST, 0, 100);
  // The first record is asked for once and goes out in two pieces of 10; the second is asked for
  // and dropped. With the last record that makes 20 + 5 bytes.
  EXPECT_EQ(sent->heard + dropped->heard, "?..?");
  EXPECT_EQ(session.connection.data.size(), 25u);
  EXPECT_EQ(session.packets->GetQueuedBytes(), 0u);
}

TEST(PacketChannel, DropsTheRequestsOfAPeerThatClosesWithoutReading) {
  Session session(/*peerWindow=*/10);
  session.user->onRecord = [&] { session.Send(5 << 20); };
  session.Receive(MakeRecord("one") + MakeRecord("two"));
  session.connection.Receive(SSH_MSG_CHANNEL_CLOSE, 0);
  // "two" waited for the first answer to drain, which can't happen any more. Records held by a
  // pause are different: they are still delivered after a close.
  EXPECT_EQ(session.user->heard, (Lines{"one", "closed"}));
}

TEST(PacketChannel, SlowRequestsHoldUpNeitherTheLoopNorTheEnd) {
  VFileTime now = VGetSystemTimeAsFileTime();
  TestClock clock(now);
  const auto timers = MakeObject<VTimerQueue>();
  Session session;
  session.packets->EnableYielding(timers.Get());
  // Each record seems to take three seconds, so the channel yields after one and leaves the rest
  // to the timer.
  session.user->onRecord = [&] { clock.Set(now += 3 * kFileTimeSecond); };
  session.Receive(MakeRecord("1") + MakeRecord("2") + MakeRecord("3") + MakeRecord("4"));
  EXPECT_EQ(session.user->heard, (Lines{"1"}));
  clock.Set(now += kFileTimeSecond);
  timers->RunDueTimers();
  EXPECT_EQ(session.user->heard, (Lines{"1", "2"}));
  session.connection.Receive(SSH_MSG_CHANNEL_CLOSE, 0);
  // The close doesn't wait for all that is left: "3" is still handled, "4" is given up.
  EXPECT_EQ(session.user->heard, (Lines{"1", "2", "3", "closed"}));
}
