#include "server/tervoxd/ClientSessionUnix.h"

#include "tests/server/session/SessionFixture.h"
#include "tests/ssh/transport/TransportPair.h"

namespace {

const auto* const kLibrary = testing::AddGlobalTestEnvironment(new SSH2::LibraryEnvironment);

// Lets everybody in.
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
  // Whether the client hears something new of the server.
  bool HearsMore() {
    return RunUntil([&, before = client->GetBytesReceived()] {
      return client->GetBytesReceived() > before;
    });
  }

  TestClock clock_{VTime(1'000'000)};
  const VUnknownPointer<VTimerQueue> timers_ = MakeObject<VTimerQueue>();
  VUnknownPointer<ClientSessionUnix> session_;
};

TEST_F(ClientSessionTest, TimersKeepTheConnectionAliveAndItsKeysFresh) {
  clientOwner->debugLevel = 1;
  LogIn("IdleNOOPTimeout 250\nKeyReExchangeTimeout 600");
  const auto countExchanges = [&] {
    size_t count = 0;
    const std::wstring text = L"to STATE_KEY_EXCHANGE";
    for (size_t at = 0; (at = clientOwner->trace.find(text, at)) != std::wstring::npos; ++at) {
      ++count;
    }
    return count;
  };
  for (size_t exchanges = 1; exchanges < 4; ++exchanges) {
    EXPECT_EQ(countExchanges(), exchanges);
    Pass(250);
    EXPECT_TRUE(HearsMore());
    Pass(250);
    EXPECT_TRUE(HearsMore());
    EXPECT_EQ(countExchanges(), exchanges);
    Pass(100);
    EXPECT_TRUE(RunUntil([&] { return countExchanges() == exchanges + 1; }));
  }
}

}  // namespace
