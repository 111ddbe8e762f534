#include "server/tervoxd/ClientSessionUnix.h"

#include "server/tervoxd/TervoxdMessages.h"
#include "tests/server/session/SessionFixture.h"
#include "tests/ssh/transport/TransportPair.h"

namespace {

const auto* const kLibrary = testing::AddGlobalTestEnvironment(new SSH2::LibraryEnvironment);

// Logs in every client without asking for anything.
class OpenDoor final : public SSH2::Service {
 public:
  explicit OpenDoor(SSH2::IPacketPump& pump) : pump_(pump) {}

  void Start() override { pump_.SetService(MakeObject<SSH2::ConnectionService>(pump_).Get()); }
  bool OnPacket(SSH2::SSHPacket&) override { return false; }
  bool IsIdle() override { return true; }
  void OnTransportClosed(const IReportMessageParams&) override {}

 private:
  SSH2::IPacketPump& pump_;
};

class ClientSessionTest : public SessionTest, public SSH2::TransportPair {
 protected:
  static void SetUpTestSuite() {
    SessionTest::SetUpTestSuite();
    CarryMessages({kTervoxdMessages});
  }
  ClientSessionTest() { SetProcessLoop(loop.Get(), timers_.Get()); }
  ~ClientSessionTest() override {
    client->Close(true);
    RunUntil([&] { return !session_ || !session_->GetTransport(); });
    session_.Release();
    SetProcessLoop(nullptr, nullptr);
  }

  void Connect(const std::string& options) {
    Configure(options);
    const SocketPointer socket = StartClient();
    AddressPointer local, peer;
    socket->GetLocalAddress(local.Receive());
    socket->GetPeerAddress(peer.Receive());
    session_ = MakeObject<ClientSessionUnix>();
    session_->Start(nullptr, socket.Get(), local.Get(), peer.Get());
    session_->CheckConnectionAllowed();
  }
  void LogIn(const std::string& options) {
    client->RegisterService("ssh-userauth", [](SSH2::IPacketPump& pump) {
      return MakeObject<SSH2::ConnectionService>(pump);
    });
    Connect(options);
    session_->GetTransport()->RegisterService(
        "ssh-userauth", [](SSH2::IPacketPump& pump) { return MakeObject<OpenDoor>(pump); });
    ASSERT_TRUE(RunUntil([&] { return client->GetPacketPump().GetService(); }));
  }

  void Pass(int seconds) {
    clock_.Set(VGetSystemTimeAsFileTime() + seconds * kFileTimeSecond);
    timers_->RunDueTimers();
  }
  bool ReceivesMore() {
    return RunUntil(
        [&, before = client->GetBytesReceived()] { return client->GetBytesReceived() > before; });
  }

  TestClock clock_{VTime(1'000'000)};
  const VUnknownPointer<VTimerQueue> timers_ = MakeObject<VTimerQueue>();
  VUnknownPointer<ClientSessionUnix> session_;
};

TEST_F(ClientSessionTest, TimersKeepTheConnectionAliveAndItsKeysFresh) {
  LogIn("IdleNOOPTimeout 250\nKeyRe-ExchangeTimeout 600\nLogTopicDebug yes\nLogTopicDebugLevel 1");
  for (int i = 0; i < 2; ++i) {
    log_->texts.clear();
    Pass(250);
    EXPECT_TRUE(ReceivesMore());
    Pass(250);
    EXPECT_TRUE(ReceivesMore());
    EXPECT_EQ(Join(log_->texts), "");
    Pass(100);
    EXPECT_TRUE(RunUntil([&] { return Join(log_->texts).ends_with("to STATE_CONNECTION\n"); }));
  }
}

TEST_F(ClientSessionTest, BandwidthIsLimitedOnceTheUserIsLoggedIn) {
  LogIn("BandwidthLimit 1");
  const uint64_t before = client->GetBytesReceived();
  const auto hasAll = [&] { return client->GetBytesReceived() > before + 10 * 2000; };
  for (int i = 0; i < 10; ++i) session_->GetTransport()->SendIgnore(2000);
  for (int i = 0; i < 50; ++i) loop->RunOnce(nullptr, 1);
  EXPECT_FALSE(hasAll());
  EXPECT_TRUE(RunUntil([&] { return Pass(1), hasAll(); }));
  EXPECT_GE(VTime::Now().GetTime(), 1'000'000 + 15);
}

}  // namespace
