/*
 * Tests the meter that turns a rate into waiting times, and the wrapper that holds back a socket's
 * reads and writes accordingly. Time passes only when a test sets the clock and runs the timers,
 * while the data really moves through a connected pair as the loop turns. A refused request spends
 * nothing, and a pause saves up a fifth of a second's worth at most.
 */
#include "Library/VUtils/net/VThrottleSocket.h"

#include "Library/VUtils/messages/PlatformMessages.h"
#include "tests/Library/VUtils/net/SocketFixture.h"
#include "tests/support/TestClock.h"

namespace {

constexpr uint64_t kBlock = 32'768;

class MillisecondClock : public TestClock {
 public:
  MillisecondClock() : TestClock(kStart) {}
  // Takes milliseconds after a fixed start, so the tables below can use small numbers.
  void Set(int64_t afterStart) { TestClock::Set(kStart + afterStart * kFileTimeMillisecond); }

 private:
  static constexpr VFileTime kStart = 1'000 * kFileTimeSecond;
};

TEST(TransferRateMeter, SavesUpLittleOfAPause) {
  constexpr uint32_t kRate = 100'000;
  struct {
    int64_t at;
    uint64_t bytes;
    int32_t wait;
  } const kRequests[] = {
      {0, 20'000, 0},  // a fifth of a second's worth
      {0, 50'000, 500},     {500, 50'000, 0},
      {600, 5'000, 0},                              // a short pause keeps its budget
      {600, 5'000, 0},      {90'000, 50'000, 300},  // a long one doesn't
      {3'000, 50'000, 300},                         // setting the clock back adds no budget
      {3'300, 50'000, 0},
  };
  MillisecondClock clock;
  TransferRateMeter meter;
  for (const auto& request : kRequests) {
    clock.Set(request.at);
    EXPECT_EQ(meter.Request(kRate, request.bytes), request.wait) << request.at;
  }
  clock.SetTimeOfDayBack(600 * kFileTimeSecond);
  clock.Set(3'500);
  // The 200 ms since the last grant earned exactly these 20,000 bytes, whatever the time of day
  // says.
  EXPECT_EQ(meter.Request(kRate, 20'000), 0);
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
    // A fifth of a second's worth at the start and ten full seconds after it make 10.2. The
    // tolerance of 51,200 bytes covers a remainder smaller than the largest block.
    EXPECT_NEAR(static_cast<double>(sent), 10.2 * kRate, kRate * 0.05) << size;
  }
}

class VThrottleSocketTest : public SocketFixture {
 protected:
  VThrottleSocketTest() {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends), 0);
    // Room for several blocks, so that the throttle and not the kernel's buffer decides when a
    // write completes.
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

  void Throttle(VTimerQueue* timers, uint32_t rate = 100) {
    const auto wrapper =
        MakeObject<VThrottleSocket>(MakeObject<VThrottleSocketSink>().Get(), nullptr, timers, rate);
    // Wrap takes the pointer in and out: our reference goes in, and the wrapped socket comes back
    // to be owned in its place.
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
  for (int i = 0; i < 6; ++i) socket_->Write(Context(i), block_.Get());
  const struct {
    int64_t at;
    size_t written;
  } kTicks[] = {{100, 0}, {130, 1}, {800, 3}, {1'000, 3}, {1'100, 4}};
  for (const auto& tick : kTicks) {
    clock_.Set(tick.at);
    timers_->RunDueTimers();
    EXPECT_EQ(Count(), tick.written) << tick.at;
  }
  sink_->events.clear();
  socket_->Close();
  const std::string gone = " " + std::to_string(msg::SocketClosed) + " 0";
  // The two writes still waiting for budget fail on Close, in order and with no bytes.
  EXPECT_EQ(sink_->events, (Events{"write 4" + gone, "write 5" + gone}));
}

TEST_F(VThrottleSocketTest, ArrivedDataWaitsForItsBudget) {
  Throttle(timers_.Get());
  for (int i = 0; i < 4; ++i) socket_->Read(Context(i), Space(kBlock).Get());
  peer_->Write(nullptr, block_.Get());
  peer_->Write(nullptr, block_.Get());
  // The blocks have arrived, but the starting budget of 20,480 bytes doesn't cover one.
  EXPECT_EQ(Count(), 0u);
  peer_->Close();
  EXPECT_EQ(Count(), 0u);  // the end comes after the data
  clock_.Set(1'000);
  timers_->RunDueTimers();
  // A second later 122,880 bytes have been earned, more than the two blocks of 65,536 in all. The
  // two remaining reads report the end.
  ASSERT_EQ(Count(), 4u);
  EXPECT_EQ(sink_->events[1].size(), strlen("read 1 0 ") + kBlock);
  EXPECT_EQ(sink_->events[2], "read 2 0 ");
}

class ThrottleRateTest : public VThrottleSocketTest,
                         public testing::WithParamInterface<uint32_t> {};

// As SFTP does it: each write follows a moment after the one before has completed. The clock moves
// as the daemon's loop would wait.
TEST_P(ThrottleRateTest, HoldsOverThreeSeconds) {
  Throttle(timers_.Get(), GetParam());
  // At the highest rate a write holds 200,000 bytes, about 2 ms' worth; smaller ones couldn't
  // reach the rate with one write for each millisecond of the clock.
  const size_t size = std::max<size_t>(8'192, GetParam() * 2);
  const auto data = Buffer(std::string(size, 'x')), space = Space(size);
  size_t writes = 0;
  for (int64_t now = 0; now < 3'000; clock_.Set(++now)) {
    for (int i = 0; i < 2; ++i) peer_->Read(nullptr, space.Get());  // it may arrive in pieces
    socket_->Write(nullptr, data.Get());
    // Jumps to the next timer, if there is one; a negative wait means that none is set.
    if (const int wait = timers_->GetWait(); wait >= 0) clock_.Set(now += wait);
    timers_->RunDueTimers();
    ++writes;
    ASSERT_TRUE(TurnUntil([&] { return sink_->events.size() == writes; }));
  }
  // KiB per second over the three seconds, within a tenth of the rate.
  EXPECT_NEAR(static_cast<double>(writes * size) / 1024 / 3, GetParam(), GetParam() * 0.1);
}

INSTANTIATE_TEST_SUITE_P(, ThrottleRateTest, testing::Values(100, 1'000, 100'000));

TEST_F(VThrottleSocketTest, WithoutTimersNothingWaits) {
  Throttle(nullptr);
  for (int i = 0; i < 6; ++i) socket_->Write(Context(i), block_.Get());
  // All 196,608 bytes go out at time 0, where the default rate wouldn't even pay for the first
  // block.
  EXPECT_EQ(Count(), 6u);
}

}  // namespace
