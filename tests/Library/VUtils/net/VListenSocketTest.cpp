/*
 * Tests a listening socket that accepts for its owner without being asked each time. Real clients
 * connect over loopback, and an AcceptingSink as the owner collects the peers and failures. An
 * accept4 defined here can feign a lack of descriptors, while a test clock and a timer queue run
 * by hand decide when the pause after it is over.
 */
#include "Library/VUtils/net/VListenSocket.h"

#include <sys/syscall.h>
#include <unistd.h>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "tests/Library/VUtils/net/SocketFixture.h"
#include "tests/support/TestClock.h"

static bool g_noDescriptorLeft = false;
static int g_refusedAccepts = 0;

// Takes the place of the C library's. A real shortage would hit the sanitizers too, which open
// descriptors of their own.
extern "C" int accept4(int listener, sockaddr* peer, socklen_t* size, int flags) {
  if (!g_noDescriptorLeft) {
    // Goes to the kernel directly, as calling accept4 would end up here again.
    return static_cast<int>(syscall(SYS_accept4, listener, peer, size, flags));
  }
  ++g_refusedAccepts;
  errno = EMFILE;
  return -1;
}

namespace {

class VListenSocketTest : public SocketFixture {
 protected:
  VUnknownPointer<VListenSocket> NewListener(const char* host, uint16_t port) {
    const AddressPointer address = CreateInternetAddressFromText(host, port);
    // The listener calls the function for the socket of a connection; Detach hands over the
    // reference that NewSocket returned.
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
    // Nothing can have been accepted for this client yet, because the loop hasn't been turned
    // since it began to connect.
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
  // Port 0 let the system choose, and the second listener has to ask for the same number.
  const uint16_t port = PortOf(*v4);
  const auto v6 = NewListener("::", port);
  ASSERT_TRUE(v6->Listen(2)) << VGetLastError();
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(Peer("127.0.0.1", port), "127.0.0.1");
    EXPECT_EQ(Peer("::1", port), "::1");
  }

  const auto taken = NewListener("0.0.0.0", port);
  EXPECT_FALSE(taken->Listen(2));
  EXPECT_EQ(VGetLastError(), EADDRINUSE);

  v4->Close();
  v6->Close();
  // One pending accept for each of the two listeners fails on Close. The refused Listen above
  // returned false and told the owner nothing.
  EXPECT_EQ(owner_->failures, std::vector<SocketStatus>(2, msg::SocketClosed));
}

TEST_F(VListenSocketTest, OneSocketForBothFamiliesShowsIPv4ClientsAsSuch) {
  const auto both = NewListener("::", 0);
  both->SetServesIPv4Too(true);
  ASSERT_TRUE(both->Listen(1));
  // Without a conversion the address would show in its mapped form, ::ffff:127.0.0.1.
  EXPECT_EQ(Peer("127.0.0.1", PortOf(*both)), "127.0.0.1");
  EXPECT_EQ(Peer("::1", PortOf(*both)), "::1");
  both->Close();
}

TEST_F(VListenSocketTest, RunningOutOfDescriptorsPausesItForASecond) {
  TestClock clock(VTime(1'000'000));
  const auto passSecond = [&] {
    clock.Set(VTime::Now() + VTimeSpan(1));
    timers_->RunDueTimers();
  };
  const auto listener = NewListener("127.0.0.1", 0);
  ASSERT_TRUE(listener->Listen(3));
  const auto client = NewSocket();
  client->ConnectByName(nullptr, "127.0.0.1", PortOf(*listener), nullptr);

  g_noDescriptorLeft = true;
  ASSERT_TRUE(TurnUntil([&] { return !owner_->failures.empty(); }));
  const int tries = g_refusedAccepts;
  // No time has passed on the test clock, so no timer is due and the waiting client must not cause
  // further tries, although it keeps the descriptor readable.
  timers_->RunDueTimers();
  Settle();
  EXPECT_EQ(g_refusedAccepts, tries);
  passSecond();
  Settle();
  // Exactly one more try after the second, which is refused again and starts the next pause.
  EXPECT_EQ(g_refusedAccepts, tries + 1);
  EXPECT_EQ(owner_->failures, std::vector<SocketStatus>{EMFILE});  // the same shortage: told once

  g_noDescriptorLeft = false;
  passSecond();
  // The client has waited in the kernel's queue all the while, so the first accept that succeeds
  // finds it.
  EXPECT_TRUE(TurnUntil([&] { return owner_->sockets.size() == 1; }));
  listener->Close();
  EXPECT_EQ(owner_->failures.size(), 1u + 1u);  // Close fails the pending accept
  client->Close();
}

}  // namespace
