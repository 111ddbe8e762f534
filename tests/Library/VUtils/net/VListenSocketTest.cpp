#include "Library/VUtils/net/VListenSocket.h"

#include <fcntl.h>
#include <sys/resource.h>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "tests/Library/VUtils/net/SocketFixture.h"

namespace {

class VListenSocketTest : public SocketFixture {
 protected:
  VUnknownPointer<VListenSocket> NewListener(const char* host, uint16_t port) {
    const AddressPointer address = CreateInternetAddressFromText(host, port);
    return MakeObject<VListenSocket>(
        owner_.Get(), address.Get(), [this] { return SocketPointer(NewSocket().Detach()); },
        timers_.Get());
  }

  static uint16_t PortOf(VListenSocket& listener) {
    AddressPointer address;
    EXPECT_TRUE(listener.GetLocalAddress(address.Receive()));
    return address->GetPort();
  }

  // How the owner sees a client that connects to the host.
  std::string Peer(const char* host, uint16_t port) {
    const auto client = NewSocket();
    client->ConnectByName(nullptr, host, port, nullptr);
    const size_t before = owner_->peers.size();
    const bool arrived = TurnUntil([&] { return owner_->peers.size() > before; });
    client->Close();
    return arrived ? owner_->peers.back()->ToNarrowString(false).c_str() : "nobody";
  }

  const VUnknownPointer<AcceptingSink> owner_ = MakeObject<AcceptingSink>();
  const VUnknownPointer<VTimerQueue> timers_ = MakeObject<VTimerQueue>();
};

TEST_F(VListenSocketTest, WildcardsOfBothFamiliesShareAPort) {
  const auto v4 = NewListener("0.0.0.0", 0);
  ASSERT_TRUE(v4->Listen(2));
  const uint16_t port = PortOf(*v4);
  const auto v6 = NewListener("::", port);
  ASSERT_TRUE(v6->Listen(2)) << VGetLastError();
  for (int i = 0; i < 3; ++i) {  // more than the posted accepts
    EXPECT_EQ(Peer("127.0.0.1", port), "127.0.0.1");
    EXPECT_EQ(Peer("::1", port), "::1");
  }

  const auto taken = NewListener("0.0.0.0", port);
  EXPECT_FALSE(taken->Listen(2));
  EXPECT_EQ(VGetLastError(), EADDRINUSE);
  SocketPointer socket;
  EXPECT_FALSE(taken->GetSocket(socket.Receive()));

  v4->Close();
  v6->Close();
  EXPECT_EQ(owner_->failures, std::vector<SocketStatus>(4, msg::NetworkNameGone));
}

TEST_F(VListenSocketTest, OneSocketForBothFamiliesShowsIPv4ClientsAsSuch) {
  const auto both = NewListener("::", 0);
  both->SetServesIPv4Too(true);
  ASSERT_TRUE(both->Listen(1));
  EXPECT_EQ(Peer("127.0.0.1", PortOf(*both)), "127.0.0.1");
  EXPECT_EQ(Peer("::1", PortOf(*both)), "::1");
  both->Close();
}

TEST_F(VListenSocketTest, RunningOutOfDescriptorsPausesIt) {
  const auto listener = NewListener("127.0.0.1", 0);
  ASSERT_TRUE(listener->Listen(3));
  const auto client = NewSocket();
  client->ConnectByName(nullptr, "127.0.0.1", PortOf(*listener), nullptr);

  rlimit limit;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
  const int next = fcntl(0, F_DUPFD, 0);  // the lowest free number
  close(next);
  const rlimit full = {static_cast<rlim_t>(next), limit.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &full), 0);
  EXPECT_TRUE(TurnUntil([&] { return !owner_->failures.empty(); }));
  for (int tick = 0; tick < 5; ++tick) {
    Settle();
    timers_->RunDueTimers();
  }
  EXPECT_EQ(owner_->failures, std::vector<SocketStatus>{EMFILE});

  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
  Settle();
  EXPECT_TRUE(owner_->sockets.empty());  // until the tick
  timers_->RunDueTimers();
  EXPECT_TRUE(TurnUntil([&] { return owner_->sockets.size() == 1; }));
  listener->Close();
  EXPECT_EQ(owner_->failures.size(), 1u + 3u);  // every accept was still posted
  client->Close();
}

}  // namespace
