#include "Library/VUtils/net/VThrottleSocket.h"

#include "Library/VUtils/messages/PlatformMessages.h"
#include "tests/Library/VUtils/net/SocketFixture.h"
#include "tests/support/TestClock.h"

namespace {

constexpr uint64_t kBlock = 32'768;

class MillisecondClock : public TestClock {
 public:
  MillisecondClock() : TestClock(kStart) {}
  void Set(int64_t afterStart) { TestClock::Set(kStart + afterStart * kFileTimeMillisecond); }

 private:
  static constexpr VFileTime kStart = 1'000 * kFileTimeSecond;
};

TEST(TransferRateMeter, GrantsTheRateTimesTheAgeOfItsWindow) {
  constexpr uint32_t kRate = 102'400;
  struct {
    int64_t at;
    uint32_t rate;
    uint64_t bytes;
    int32_t wait;
  } const kRequests[] = {
      {0, kRate, kBlock, 0},  // the first one in full
      {10, kRate, kBlock, 630},
      {1'000, kRate, kBlock, 0},
      {1'000, kRate, kBlock, 0},
      {1'000, kRate, kBlock, 280},
      {2'000, kRate, kBlock, 0},
      {7'000, kRate, kBlock, 0},  // a pause isn't saved up
      {7'000, kRate, kBlock, 640},
      {7'000, kRate * 2, kBlock, 0},  // another rate begins anew
      {7'000, kRate * 2, kBlock, 320},
      {97'000, kRate * 2, kBlock, 0},  // a refused request that stayed away is a pause, too
      {97'000, kRate * 2, kBlock, 320},
      {3'000, kRate * 2, kBlock, 0},  // a clock that was put back begins anew
  };
  MillisecondClock clock;
  TransferRateMeter meter;
  for (const auto& request : kRequests) {
    clock.Set(request.at);
    EXPECT_EQ(meter.Request(request.rate, request.bytes), request.wait) << request.at;
  }
}

TEST(TransferRateMeter, WaitingForTheTickCostsNoBandwidth) {
  MillisecondClock clock;
  for (const uint64_t size : {100u, 4'096u, 32'768u}) {
    TransferRateMeter meter;
    constexpr uint32_t kRate = 1'000 * 1'024;
    uint64_t sent = 0;
    for (int second = 0; second <= 10; ++second) {
      clock.Set(second * 1'000);
      while (meter.Request(kRate, size) == 0) sent += size;
    }
    EXPECT_NEAR(static_cast<double>(sent), 10.0 * kRate, kRate * 0.05) << size;
  }
}

class VThrottleSocketTest : public SocketFixture {
 protected:
  VThrottleSocketTest() {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends), 0);
    const int large = 1 << 20;
    setsockopt(ends[0], SOL_SOCKET, SO_SNDBUF, &large, sizeof large);
    setsockopt(ends[1], SOL_SOCKET, SO_SNDBUF, &large, sizeof large);
    auto inner = NewSocket();
    EXPECT_TRUE(inner->Adopt(ends[0]));
    EXPECT_TRUE(peer_->Adopt(ends[1]));
    socket_ = SocketPointer(inner.Detach());
  }
  ~VThrottleSocketTest() override {
    socket_->Close();
    peer_->Close();
  }

  void Throttle(VTimerQueue* timers) {
    const auto wrapper =
        MakeObject<VThrottleSocket>(MakeObject<VThrottleSocketSink>().Get(), nullptr, timers, 100);
    ISocket* socket = socket_.Detach();
    wrapper->Wrap(&socket, sink_.Get());
    socket_ = SocketPointer(socket);
  }

  // What the sink has heard when nothing more happens.
  size_t Count() {
    Settle();
    return sink_->events.size();
  }

  MillisecondClock clock_;
  const VUnknownPointer<VTimerQueue> timers_ = MakeObject<VTimerQueue>();
  const VUnknownPointer<RecordingSink> sink_ = MakeObject<RecordingSink>();
  const VUnknownPointer<VSelectSocket> peer_ = NewSocket();
  SocketPointer socket_;
  const VUnknownPointer<IBuffer> block_ = Buffer(std::string(kBlock, 'x'));
};

TEST_F(VThrottleSocketTest, WritesWaitForTheirBudgetInOrder) {
  Throttle(timers_.Get());
  for (int i = 0; i < 6; ++i) {
    clock_.Set(i * 10);
    socket_->Write(Context(i), block_.Get());
    EXPECT_EQ(Count(), 1u);
  }
  const struct {
    int64_t at;
    size_t written;
  } kTicks[] = {{600, 1}, {1'000, 3}, {1'200, 3}, {1'300, 4}};
  for (const auto& tick : kTicks) {
    clock_.Set(tick.at);
    timers_->RunDueTimers();
    EXPECT_EQ(Count(), tick.written) << tick.at;
  }
  sink_->events.clear();
  socket_->Close();
  const std::string gone = " " + std::to_string(msg::NetworkNameGone) + " 0";
  EXPECT_EQ(sink_->events, (Events{"write 4" + gone, "write 5" + gone}));
}

TEST_F(VThrottleSocketTest, ArrivedDataWaitsForItsBudget) {
  Throttle(timers_.Get());
  for (int i = 0; i < 4; ++i) socket_->Read(Context(i), Space(kBlock).Get());
  peer_->Write(nullptr, block_.Get());
  peer_->Write(nullptr, block_.Get());
  EXPECT_EQ(Count(), 1u);
  peer_->Close();
  EXPECT_EQ(Count(), 1u);  // the end comes after the data
  clock_.Set(1'000);
  timers_->RunDueTimers();
  ASSERT_EQ(Count(), 4u);
  EXPECT_EQ(sink_->events[1].size(), strlen("read 1 0 ") + kBlock);
  EXPECT_EQ(sink_->events[2], "read 2 0 ");
}

TEST_F(VThrottleSocketTest, WithoutTimersNothingWaits) {
  Throttle(nullptr);
  for (int i = 0; i < 6; ++i) socket_->Write(Context(i), block_.Get());
  EXPECT_EQ(Count(), 6u);
}

}  // namespace
