#include "ssh/connection/ConnectionService.h"

#include <gtest/gtest.h>

#include "tests/ssh/connection/FakeConnection.h"

using namespace SSH2;

namespace {

constexpr uint32_t kWindow = 1000, kMaxPacket = 500;  // what this side announces

// Remembers what it hears. It confirms what the peer opens and completes its closes, unless a test
// has it do something else.
class User final : public VUnknown<IChannelSink> {
 public:
  explicit User(IChannelProcessor& channel)
      : channel(VUnknownPointer<IChannelProcessor>::Retain(&channel)) {}

  void OnWindowAdjust() override { heard.push_back("window"); }
  void OnChannelReceive(SSHPacket::Bytes data, SSHPacket&) override {
    heard.push_back("data " + std::string(data.begin(), data.end()));
  }
  void OnExtendedData(uint32_t type, SSHPacket::Bytes data, SSHPacket&) override {
    heard.push_back("extended " + std::to_string(type) + ' ' +
                    std::string(data.begin(), data.end()));
  }
  void OnEof() override { heard.push_back("eof"); }
  void OnOpenRequest(SSHPacket&) override { onOpen(*channel); }
  void OnOpenConfirmation() override { heard.push_back("confirmed"); }
  void OnOpenFailure(uint32_t message, const wchar_t*, const char*) override {
    heard.push_back("refused");
    error = message;
  }
  void OnChannelGone() override { heard.push_back("gone"); }
  void OnClose(const IReportMessageParams& reason) override {
    heard.push_back("closed");
    error = reason.GetMessageId();
    onClose(*channel);
  }
  bool DelaysClose() const override { return delaysClose; }
  void OnRequest(const char* name, bool wantReply, SSHPacket&) override {
    heard.push_back(std::string("request ") + name);
    channel->SendSuccess(wantReply);
  }
  void OnRequestFailure() override { heard.push_back("failure"); }
  void OnRequestSuccess() override { heard.push_back("success"); }
  VString GetChannelType() const override { return "test"; }

  const VUnknownPointer<IChannelProcessor> channel;
  std::function<void(IChannel&)> onOpen = [](IChannel& opened) {
    opened.ConfirmOpen(kWindow, kMaxPacket);
  };
  std::function<void(IChannel&)> onClose = [](IChannel& closed) { closed.Close(false, false); };
  bool delaysClose = false;
  Lines heard;
  uint32_t error = 0;
};

using UserPointer = VUnknownPointer<User>;

// A connection whose peer may open channels of the type "test", its own number always 7.
struct Session {
  Session() {
    connection.service->RegisterChannelType("test", [this](auto*, auto&, auto& channel) {
      user = MakeObject<User>(channel);
      if (onOpen) user->onOpen = onOpen;
      channel.SetSink(user.Get());
      return user;
    });
  }

  UserPointer OpenFromPeer(uint32_t window = 100'000, uint32_t maxPacket = 32'768) {
    connection.Receive(SSH_MSG_CHANNEL_OPEN, "test", 7, window, maxPacket);
    return user;
  }
  UserPointer OpenToPeer() {
    const ChannelPointer channel = CreateChannelProcessor(connection);
    user = MakeObject<User>(*channel);
    channel->SetSink(user.Get());
    channel->SendPacket(channel->Open("test", kWindow, kMaxPacket));
    return user;
  }

  std::function<void(IChannel&)> onOpen;
  FakeConnection connection;
  UserPointer user;
};

}  // namespace

TEST(ConnectionService, PeerOpensAChannelAndTalks) {
  Session session;
  FakeConnection& connection = session.connection;
  const UserPointer opened = session.OpenFromPeer();
  EXPECT_EQ(connection.TakeSent(), (Lines{"confirm 7 0 1000 500"}));
  connection.Receive(SSH_MSG_CHANNEL_REQUEST, 0, "exec", true, "ls");
  connection.Receive(SSH_MSG_CHANNEL_REQUEST, 0, "env", false, "A", "b");
  connection.Receive(SSH_MSG_CHANNEL_DATA, 0, "hello");
  connection.Receive(SSH_MSG_CHANNEL_EXTENDED_DATA, 0, 1, "oh");
  connection.Receive(SSH_MSG_CHANNEL_EOF, 0);
  EXPECT_EQ(opened->heard,
            (Lines{"request exec", "request env", "data hello", "extended 1 oh", "eof"}));

  const auto* text = reinterpret_cast<const uint8_t*>("text");
  EXPECT_EQ(opened->channel->SendData({text, 4}), 4u);
  EXPECT_EQ(opened->channel->SendExtendedData(kExtendedDataStderr, {text, 4}), 4u);
  opened->channel->SendEof();
  opened->channel->SendEof();
  EXPECT_EQ(opened->channel->SendData({text, 4}), 0u);
  opened->channel->Close(false, /*sendExitStatus=*/true);
  opened->channel->SendSuccess(true);
  EXPECT_EQ(connection.TakeSent(), (Lines{"success 7", "data 7 text", "extended 7 1 text", "eof 7",
                                          "request 7 exit-status no", "close 7"}));
}

TEST(ConnectionService, ThisSideOpensAChannel) {
  Session session;
  FakeConnection& connection = session.connection;
  const UserPointer confirmed = session.OpenToPeer();
  const UserPointer refused = session.OpenToPeer();
  const UserPointer tooNarrow = session.OpenToPeer();
  EXPECT_EQ(connection.TakeSent(),
            (Lines{"open test 0 1000 500", "open test 1 1000 500", "open test 2 1000 500"}));
  // net-ssh sends requests before its confirmation.
  connection.Receive(SSH_MSG_CHANNEL_REQUEST, 0, "env", false, "LANG", "C");
  connection.Receive(SSH_MSG_CHANNEL_OPEN_CONFIRMATION, 0, 70, 100, 1000);
  connection.Receive(SSH_MSG_CHANNEL_OPEN_FAILURE, 1, 7);  // without a text, for no known reason
  connection.Receive(SSH_MSG_CHANNEL_OPEN_CONFIRMATION, 2, 72, 100, 50);
  EXPECT_EQ(confirmed->heard, (Lines{"confirmed"}));
  EXPECT_TRUE(confirmed->channel->IsOpen());
  EXPECT_EQ(refused->heard, (Lines{"refused"}));
  EXPECT_EQ(refused->error, msg::OpenConnectFailed);
  EXPECT_EQ(tooNarrow->heard, (Lines{"refused"}));
  EXPECT_EQ(connection.TakeSent(), (Lines{"close 72"}));
  EXPECT_EQ(connection.disconnected, 0u);

  connection.Receive(SSH_MSG_CHANNEL_OPEN_CONFIRMATION, 0, 70, 100, 1000);  // again
  EXPECT_EQ(connection.disconnected, msg::PacketInvalid);
  EXPECT_EQ(confirmed->heard.size(), 1u);
}

TEST(ConnectionService, EveryOpenIsAnsweredOnce) {
  Session session;
  FakeConnection& connection = session.connection;
  const VReportMessageParams text(msg::OpenProhibited);
  const auto reject = [&](IChannel& channel) {
    channel.RejectOpen(OpenFailure::ResourceShortage, text);
  };
  const struct {
    const char* what;
    const char* type;
    uint32_t maxPacket;
    std::function<void(IChannel&)> answer;
    const char* expected;
  } kCases[] = {
      {"no such type", "other\n", 1000, {}, "refuse 7 3"},
      {"hardly any room for data", "test", 300, {}, "refuse 7 2"},
      {"by its user, twice", "test", 1000,
       [&](IChannel& channel) { reject(channel), reject(channel); }, "refuse 7 4"},
      {"refused, then confirmed", "test", 1000,
       [&](IChannel& channel) { reject(channel), channel.ConfirmOpen(1, 1000); }, "refuse 7 4"},
      {"confirmed, then refused", "test", 1000,
       [&](IChannel& channel) { channel.ConfirmOpen(1, 1000), reject(channel); },
       "confirm 7 0 1 1000"},
      {"given up", "test", 1000, [](IChannel& channel) { channel.Close(true, false); },
       "refuse 7 2"},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.what);
    session.onOpen = test.answer;
    connection.Receive(SSH_MSG_CHANNEL_OPEN, test.type, 7, 1000, test.maxPacket);
    EXPECT_EQ(connection.TakeSent(), (Lines{test.expected}));
  }
  EXPECT_EQ(connection.unsupportedType, "other.");
  connection.Receive(SSH_MSG_CHANNEL_OPEN, std::string(100'000, 'x'), 7, 1000, 1000);
  EXPECT_EQ(connection.unsupportedType.length(), 259u);
  EXPECT_EQ(connection.TakeSent(), (Lines{"refuse 7 3"}));

  // Opens that wait for their answer when the connection is to close, and opens that come later.
  session.onOpen = [](IChannel&) {};
  const UserPointer waiting = session.OpenFromPeer();
  connection.service->IsIdle();
  EXPECT_EQ(waiting->heard, (Lines{"refused"}));
  waiting->channel->ConfirmOpen(1, 1000);
  session.OpenFromPeer();
  EXPECT_EQ(connection.TakeSent(), (Lines{"close 7", "refuse 7 1", "refuse 7 1"}));
}

TEST(ConnectionService, LimitsWhatThePeerOpens) {
  Session session;
  FakeConnection& connection = session.connection;
  connection.channelLimit = 2;
  const UserPointer own = session.OpenToPeer();
  session.onOpen = [](IChannel& channel) {
    channel.RejectOpen(OpenFailure::ConnectFailed, VReportMessageParams(msg::OpenConnectFailed));
  };
  for (int i = 0; i < 3; ++i) session.OpenFromPeer();  // refused ones don't count
  session.onOpen = {};
  session.OpenFromPeer();
  const UserPointer second = session.OpenFromPeer();
  connection.TakeSent();
  EXPECT_EQ(session.OpenFromPeer()->heard, (Lines{"refused"}));
  EXPECT_EQ(connection.TakeSent(), (Lines{"refuse 7 2"}));

  connection.Receive(SSH_MSG_CHANNEL_OPEN_FAILURE, own->channel->GetLocalChannel(),
                     1);  // not one of the peer's
  EXPECT_EQ(session.OpenFromPeer()->heard, (Lines{"refused"}));
  connection.Receive(SSH_MSG_CHANNEL_CLOSE, second->channel->GetLocalChannel());
  EXPECT_TRUE(session.OpenFromPeer()->channel->IsOpen());
  EXPECT_EQ(session.OpenFromPeer()->heard, (Lines{"refused"}));
}

TEST(ConnectionService, KeepsToBothWindows) {
  Session session;
  FakeConnection& connection = session.connection;
  const UserPointer opened = session.OpenFromPeer(32'768, 32'768);
  IChannel& channel = *opened->channel;
  connection.TakeSent();
  const std::vector<uint8_t> much(100'000, 'x');
  EXPECT_EQ(channel.SendData(much), 32'768u);
  EXPECT_EQ(channel.SendData(much), 0u);
  EXPECT_EQ(connection.TakeSent(), (Lines{"data 7 [32718]", "data 7 [50]"}));
  connection.Receive(SSH_MSG_CHANNEL_WINDOW_ADJUST, 0, 10);
  EXPECT_EQ(channel.SendData(much), 10u);
  EXPECT_EQ(channel.GetBytesSent(), 32'778u);
  connection.Receive(SSH_MSG_CHANNEL_WINDOW_ADJUST, 0, 0xFFFFFFFF);
  connection.Receive(SSH_MSG_CHANNEL_WINDOW_ADJUST, 0, 0xFFFFFFFF);
  EXPECT_EQ(channel.GetRemoteWindow(), 0xFFFFFFFF);
  const UserPointer greedy = session.OpenFromPeer(1'000'000, 512 << 20);
  connection.TakeSent();
  EXPECT_EQ(greedy->channel->SendData(std::vector<uint8_t>(300'000, 'x')), 300'000u);
  EXPECT_EQ(connection.TakeSent(), (Lines{"data 7 [262094]", "data 7 [37906]"}));

  opened->heard.clear();
  connection.Receive(SSH_MSG_CHANNEL_DATA, 0, std::string(kWindow - 2, 'a'));
  connection.Receive(SSH_MSG_CHANNEL_DATA, 0, "1234");
  EXPECT_EQ(opened->heard.back(), "data 12");
  EXPECT_EQ(connection.report, msg::ChannelOverflow);
  EXPECT_EQ(channel.GetBytesReceived(), kWindow);
  connection.TakeSent();
  channel.AdjustWindow(3);
  connection.Receive(SSH_MSG_CHANNEL_DATA, 0, "567");
  EXPECT_EQ(opened->heard.back(), "data 567");
  EXPECT_EQ(connection.TakeSent(), (Lines{"adjust 7 3"}));
}

// Each side closes once, and a channel's number is used again only when no more messages can come
// for it.
TEST(ConnectionService, ClosesInEveryOrder) {
  using Step = std::function<void(Session&)>;
  const Step openByPeer = [](Session& session) { session.OpenFromPeer(); };
  const Step offer = [](Session& session) {
    session.onOpen = [](IChannel&) {};
    session.OpenFromPeer();
  };
  const Step openByUs = [](Session& session) { session.OpenToPeer(); };
  const Step confirmByPeer = [](Session& session) {
    session.connection.Receive(SSH_MSG_CHANNEL_OPEN_CONFIRMATION, 0, 7, 1000, 1000);
  };
  const Step confirmByUs = [](Session& session) { session.user->channel->ConfirmOpen(1, 1000); };
  const Step closeByPeer = [](Session& session) {
    session.connection.Receive(SSH_MSG_CHANNEL_CLOSE, 0);
  };
  const Step closeByUs = [](Session& session) { session.user->channel->Close(false, false); };
  const Step leave = [](Session& session) { session.user->channel->Close(true, false); };
  const Step ignoreClose = [](Session& session) { session.user->onClose = [](IChannel&) {}; };
  const Step sendLate = [](Session& session) {
    session.connection.Receive(SSH_MSG_CHANNEL_DATA, 0, "late");
  };
  const Step adjustLate = [](Session& session) {
    session.connection.Receive(SSH_MSG_CHANNEL_WINDOW_ADJUST, 0, 10);
  };
  const Step delayClose = [](Session& session) { session.user->delaysClose = true; };
  const struct {
    std::vector<Step> steps;
    Lines heard;
    uint32_t nextNumber;
  } kCases[] = {
      {{openByPeer, closeByPeer}, {"closed"}, 0},
      {{openByPeer, ignoreClose, closeByPeer}, {"closed"}, 0},
      {{openByPeer, closeByUs, closeByUs, sendLate, closeByPeer}, {"data late", "closed"}, 0},
      {{openByPeer, closeByPeer, adjustLate}, {"closed"}, 0},
      {{openByPeer, ignoreClose, delayClose, closeByPeer, adjustLate, closeByUs},
       {"closed", "gone"},
       0},
      {{openByPeer, leave, sendLate}, {}, 1},
      {{openByPeer, leave, sendLate, closeByPeer}, {}, 0},
      {{openByUs, closeByUs, confirmByPeer, closeByPeer}, {"confirmed", "closed"}, 0},
      {{openByUs, leave, confirmByPeer, closeByPeer}, {}, 0},
      {{offer, closeByUs, confirmByUs, closeByPeer}, {"closed"}, 0},
      {{offer, adjustLate, confirmByUs, closeByPeer}, {"closed"}, 0},  // for an earlier channel
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(&test - kCases);
    Session session;
    for (const Step& step : test.steps) step(session);
    EXPECT_EQ(session.user->heard, test.heard);
    EXPECT_EQ(session.connection.disconnected, 0u);
    EXPECT_EQ(std::ranges::count(session.connection.TakeSent(), "close 7"), 1);
    EXPECT_EQ(session.OpenToPeer()->channel->GetLocalChannel(), test.nextNumber);
  }
}

TEST(ConnectionService, EndsTheConnectionOnWhatItCannotRead) {
  const auto open = [](uint8_t number) { return MakeMessage(number, 0); };
  const struct {
    SSHPacketPointer message;
    uint32_t error;
  } kCases[] = {
      {MakeMessage(SSH_MSG_CHANNEL_OPEN, "test", 7, 1000), msg::PacketInvalid},
      {MakeMessage(SSH_MSG_GLOBAL_REQUEST, "keepalive"), msg::PacketInvalid},
      {MakeMessage(SSH_MSG_CHANNEL_DATA), msg::PacketInvalid},
      {MakeMessage(SSH_MSG_CHANNEL_DATA, 1, "no such channel"), msg::ChannelInvalid},
      {MakeMessage(SSH_MSG_CHANNEL_CLOSE, 0xFFFFFFFF), msg::ChannelInvalid},
      {open(SSH_MSG_CHANNEL_WINDOW_ADJUST), msg::PacketInvalid},
      {open(SSH_MSG_CHANNEL_DATA), msg::PacketInvalid},
      {MakeMessage(SSH_MSG_CHANNEL_DATA, 0, 100), msg::PacketInvalid},
      {MakeMessage(SSH_MSG_CHANNEL_EXTENDED_DATA, 0, 1), msg::PacketInvalid},
      {MakeMessage(SSH_MSG_CHANNEL_REQUEST, 0, "exec"), msg::PacketInvalid},
      {MakeMessage(SSH_MSG_CHANNEL_OPEN_CONFIRMATION, 0, 7, 1000, 1000), msg::PacketInvalid},
      {MakeMessage(SSH_MSG_CHANNEL_OPEN_FAILURE, 0, 1), msg::PacketInvalid},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(&test - kCases);
    Session session;
    session.OpenFromPeer();
    EXPECT_TRUE(session.connection.Receive(test.message));
    EXPECT_EQ(session.connection.disconnected, test.error);
    EXPECT_EQ(session.user->heard, Lines());
  }

  // Before an open is answered, nothing may be said about the channel.
  Session session;
  session.OpenToPeer();
  session.connection.Receive(SSH_MSG_CHANNEL_DATA, 0, "early");
  EXPECT_EQ(session.connection.disconnected, msg::PacketInvalid);
  EXPECT_EQ(session.user->heard, Lines());
}

namespace {

class ReplyListener final : public VUnknown<IGlobalRequestSink> {
 public:
  void OnRequestSuccess(SSHPacket&, uint64_t cookie) override {
    heard.push_back("success " + std::to_string(cookie));
  }
  void OnRequestFailure(SSHPacket* reply, uint64_t cookie) override {
    heard.push_back((reply ? "failure " : "lost ") + std::to_string(cookie));
  }
  Lines heard;
};

}  // namespace

TEST(ConnectionService, ExchangesGlobalRequests) {
  RegisterGlobalRequestHandler("known", [](ITransportSink*, SSHPacket& request, bool wantReply) {
    uint32_t argument = 0;
    request.GetUInt32(&argument);
    EXPECT_EQ(argument, 5u);
    EXPECT_TRUE(wantReply);
  });
  Session server;
  server.connection.Receive(SSH_MSG_GLOBAL_REQUEST, "known", true, 5);
  server.connection.Receive(SSH_MSG_GLOBAL_REQUEST, "unknown", false);
  EXPECT_EQ(server.connection.TakeSent(), Lines());
  server.connection.Receive(SSH_MSG_GLOBAL_REQUEST, "unknown", true);
  EXPECT_EQ(server.connection.TakeSent(), (Lines{"global failure"}));
  FakeConnection client(/*isServer=*/false);
  client.Receive(SSH_MSG_GLOBAL_REQUEST, "known", true, 5);
  EXPECT_EQ(client.TakeSent(), (Lines{"global failure"}));
  ClearConnectionRegistries();

  const auto listener = MakeObject<ReplyListener>();
  for (const uint64_t cookie : {1, 2, 3}) {
    client.service->SendGlobalRequest(MakeMessage(SSH_MSG_GLOBAL_REQUEST, "ours", true),
                                      listener.Get(), cookie);
  }
  client.Receive(SSH_MSG_REQUEST_FAILURE);
  client.Receive(SSH_MSG_REQUEST_SUCCESS);
  EXPECT_FALSE(client.service->IsIdle());
  client.service->OnTransportClosed(VReportMessageParams());
  EXPECT_EQ(listener->heard, (Lines{"failure 1", "success 2", "lost 3"}));
}

TEST(ConnectionService, EndsWithItsLastChannel) {
  Session session;
  FakeConnection& connection = session.connection;
  EXPECT_TRUE(FakeConnection().service->IsIdle());
  session.OpenFromPeer();
  session.OpenFromPeer();
  connection.TakeSent();
  EXPECT_FALSE(connection.service->IsIdle());
  EXPECT_EQ(connection.TakeSent(), (Lines{"close 7", "close 7"}));
  connection.Receive(SSH_MSG_CHANNEL_CLOSE, 0);
  EXPECT_FALSE(connection.isClosedQuietly);
  connection.Receive(SSH_MSG_CHANNEL_CLOSE, 1);
  EXPECT_TRUE(connection.isClosedQuietly);
}

TEST(ConnectionService, TellsEveryChannelThatTheConnectionIsLost) {
  Session session;
  const UserPointer closing = session.OpenFromPeer();
  closing->onClose = [](IChannel&) {};
  closing->delaysClose = true;
  session.connection.Receive(SSH_MSG_CHANNEL_CLOSE, 0);
  const UserPointer open = session.OpenFromPeer();
  const UserPointer opening = session.OpenToPeer();
  session.onOpen = [](IChannel&) {};
  const UserPointer unanswered = session.OpenFromPeer();
  const ChannelPointer late = CreateChannelProcessor(session.connection);
  session.connection.TakeSent();
  session.connection.service->OnTransportClosed(VReportMessageParams(msg::MacMismatch));
  EXPECT_EQ(closing->heard, (Lines{"closed", "gone"}));
  EXPECT_EQ(open->heard, (Lines{"closed"}));
  EXPECT_EQ(open->error, msg::ChannelsLost);
  EXPECT_EQ(opening->heard, (Lines{"refused"}));
  EXPECT_EQ(unanswered->heard, (Lines{"closed"}));

  unanswered->channel->ConfirmOpen(1, 1000);
  EXPECT_FALSE(late->Open("test", 1, 1000));
  EXPECT_EQ(session.connection.TakeSent(), Lines());
}
