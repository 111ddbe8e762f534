#include "Library/VUtils/net/VListenSocket.h"

#include <fcntl.h>
#include <sys/resource.h>

#include <optional>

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

// While it exists, no descriptor can be opened.
class NoDescriptorLeft {
 public:
  NoDescriptorLeft() {
    getrlimit(RLIMIT_NOFILE, &before_);
    const int lowestFree = fcntl(0, F_DUPFD, 0);
    close(lowestFree);
    const rlimit now = {static_cast<rlim_t>(lowestFree), before_.rlim_max};
    EXPECT_EQ(setrlimit(RLIMIT_NOFILE, &now), 0);
  }
  ~NoDescriptorLeft() { setrlimit(RLIMIT_NOFILE, &before_); }

 private:
  rlimit before_;
};

TEST_F(VListenSocketTest, RunningOutOfDescriptorsPausesItUntilTheTick) {
  const auto listener = NewListener("127.0.0.1", 0);
  ASSERT_TRUE(listener->Listen(3));
  EXPECT_EQ(Peer("127.0.0.1", PortOf(*listener)), "127.0.0.1");
  const auto client = NewSocket();
  client->ConnectByName(nullptr, "127.0.0.1", PortOf(*listener), nullptr);

  // Ended as soon as it has shown: the sanitizers need descriptors too.
  std::optional<NoDescriptorLeft> shortage(std::in_place);
  owner_->onFailure = [&] { shortage.reset(); };
  ASSERT_TRUE(TurnUntil([&] { return !owner_->failures.empty(); }));
  Settle();
  EXPECT_EQ(owner_->sockets.size(), 1u);

  timers_->RunDueTimers();
  shortage.emplace();
  Settle();
  shortage.reset();
  Settle();
  EXPECT_EQ(owner_->sockets.size(), 1u);
  EXPECT_EQ(owner_->failures, std::vector<SocketStatus>{EMFILE});  // the same shortage: told once

  timers_->RunDueTimers();
  EXPECT_TRUE(TurnUntil([&] { return owner_->sockets.size() == 2; }));
  listener->Close();
  EXPECT_EQ(owner_->failures.size(), 1u + 3u);  // every accept was still posted
  client->Close();
}

}  // namespace
