/*
 * Drives the event loop with real socket pairs, threads, signals and a forked process. RunOnce
 * makes one turn, in which queued calls run and ready descriptors reach their handlers; it waits
 * at most the given number of milliseconds. The tests count handler calls to show what a turn
 * delivers and what it must drop. Waits that should end early get a long limit, so that a lost
 * wake-up shows as lost time or a wrong count instead of a hang.
 */
#include "Library/VUtils/loop/VSelector.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <string>
#include <thread>

#include "tests/support/ChildProcess.h"

namespace {

using Clock = std::chrono::steady_clock;
constexpr int kLimitMs = 10'000;

// One end of a connection, registered with a loop; the test holds the other.
class End : public VUnknown<ISelectable> {
 public:
  explicit End(VSelector& loop) {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
    fd = ends[0];
    peer = ends[1];
    EXPECT_TRUE(loop.Register(fd, this));
    // An idle stream socket is writable, so with this interest left on, waits would end at once
    // and the write counts would mean nothing.
    loop.SetWriteInterest(fd, false);
  }
  ~End() override { CloseBoth(); }

  void MakeReadable() { EXPECT_EQ(write(peer, "x", 1), 1); }
  // The numbers are set to -1 so that the destructor doesn't close them again, when they may
  // already belong to another descriptor. The loop isn't told.
  void CloseBoth() {
    if (fd != -1) close(fd);
    if (peer != -1) close(peer);
    fd = peer = -1;
  }

  int fd, peer;
  int reads = 0, writes = 0;
  std::function<void()> onRead;

 private:
  void OnCanRead(int ready) override {
    char byte;
    // Takes the single byte that MakeReadable wrote, so one MakeReadable leads to one read and the
    // descriptor is quiet again afterwards.
    EXPECT_EQ(read(ready, &byte, 1), 1);
    ++reads;
    if (onRead) onRead();
  }
  void OnCanWrite(int) override { ++writes; }
};

TEST(VSelector, RunsQueuedWorkInOrderBeforeItWaits) {
  const auto loop = MakeObject<VSelector>();
  std::string order;
  EXPECT_FALSE(loop->IsDispatcherThread());
  loop->QueueCall([&] {
    order += "a";
    EXPECT_TRUE(loop->IsDispatcherThread());
    // Queued while the queue is being worked off, yet it still runs in the same turn, after "b".
    loop->QueueCall([&] { order += "c"; });
  });
  loop->QueueCall([&] { order += "b"; });
  EXPECT_EQ(loop->RunOnce(), LoopResult::Continue);  // without a limit: it must not wait now
  EXPECT_EQ(order, "abc");

  // Stop doesn't discard work: the call queued after it still runs in the turn that reports
  // Stopped.
  loop->Stop();
  loop->QueueCall([&] { order += "d"; });
  EXPECT_EQ(loop->RunOnce(), LoopResult::Stopped);
  EXPECT_EQ(order, "abcd");
}

TEST(VSelector, OtherThreadsAndSignalsEndTheWait) {
  const auto loop = MakeObject<VSelector>();
  const auto start = Clock::now();
  loop->RunOnce(nullptr, 0);
  bool ran = false;
  std::thread other([&] { loop->QueueCall([&] { ran = true; }); });
  while (!ran) loop->RunOnce(nullptr, kLimitMs);
  other.join();

  // A signal just before the wait is the one that poll() alone would miss.
  static VSelector* target = loop.Get();
  signal(SIGUSR1, [](int) { target->Wake(); });
  // A turn without waiting uses up what the thread may have left behind, so that the wait below
  // depends on the signal.
  loop->RunOnce(nullptr, 0);
  // A signal can arrive between a failed call and the reading of its errno, so Wake has to leave
  // the value as it found it.
  errno = ENOENT;
  raise(SIGUSR1);
  EXPECT_EQ(errno, ENOENT);
  loop->RunOnce(nullptr, kLimitMs);
  signal(SIGUSR1, SIG_DFL);
  EXPECT_LT(Clock::now() - start, std::chrono::milliseconds(kLimitMs));
}

TEST(VSelector, HandlersMayEndRegistrationsOfTheSameTurn) {
  const auto loop = MakeObject<VSelector>();
  const auto first = MakeObject<End>(*loop), second = MakeObject<End>(*loop);
  const auto reborn = MakeObject<End>(*loop);
  first->MakeReadable();
  second->MakeReadable();
  loop->SetWriteInterest(first->fd, true);
  // By now the loop has found both first and second ready. Ending their registrations here must
  // also drop the events already found, including the write event of first itself.
  first->onRead = [&] {
    loop->Unregister(first->fd);
    // The descriptor now belongs to another connection, which is writable but not readable.
    loop->Unregister(second->fd);
    loop->Unregister(reborn->fd);
    // Closes the socket of second and gives its number to the connection of reborn. An old read
    // event matched by number alone would reach reborn, which has nothing to read.
    dup2(reborn->fd, second->fd);
    EXPECT_TRUE(loop->Register(second->fd, reborn.Get()));
  };
  loop->RunOnce(nullptr, kLimitMs);
  EXPECT_EQ(first->reads, 1);
  EXPECT_EQ(first->writes, 0);
  EXPECT_EQ(second->reads, 0);
  EXPECT_EQ(reborn->reads + reborn->writes, 0);
  // A fresh look at the descriptors finds the new registration writable. Register turns write
  // interest on by itself, which is why End switches it off.
  loop->RunOnce(nullptr, kLimitMs);
  EXPECT_EQ(reborn->writes, 1);
  loop->Unregister(second->fd);
}

TEST(VSelector, UnwantedEventsUseNoProcessorTime) {
  const auto loop = MakeObject<VSelector>();
  const auto hungUp = MakeObject<End>(*loop), closed = MakeObject<End>(*loop);
  loop->SetReadInterest(hungUp->fd, false);
  // poll() reports a hang-up even when no events are asked for, so a descriptor without interests
  // must be kept out of the wait altogether.
  close(std::exchange(hungUp->peer, -1));
  closed->CloseBoth();  // without Unregister
  int turns = 0;
  for (const auto start = Clock::now(); Clock::now() - start < std::chrono::milliseconds(100);) {
    loop->RunOnce(nullptr, 100);
    ++turns;
  }
  // A loop that kept waking for either descriptor would make far more turns in 100 ms; one that
  // sleeps to its limit needs one or two.
  EXPECT_LE(turns, 3);

  // With any interest on, the handler is told of the hang-up.
  loop->SetWriteInterest(hungUp->fd, true);
  loop->RunOnce(nullptr, kLimitMs);
  EXPECT_EQ(hungUp->writes, 1);
  loop->Unregister(hungUp->fd);
}

TEST(VSelector, PutsBackTheFlagsOfBlockingDescriptorsOnly) {
  const auto loop = MakeObject<VSelector>();
  const auto end = MakeObject<End>(*loop);
  // The socket was non-blocking before it was registered, so Unregister must leave it so. After
  // the flags are cleared below, the same call has to make it blocking again.
  loop->Unregister(end->fd);
  EXPECT_TRUE(fcntl(end->fd, F_GETFL) & O_NONBLOCK);
  fcntl(end->fd, F_SETFL, 0);
  EXPECT_TRUE(loop->Register(end->fd, end.Get()));
  EXPECT_TRUE(fcntl(end->fd, F_GETFL) & O_NONBLOCK);
  loop->Unregister(end->fd);
  EXPECT_FALSE(fcntl(end->fd, F_GETFL) & O_NONBLOCK);

  EXPECT_FALSE(loop->Register(-1, end.Get()));
  EXPECT_EQ(errno, EBADF);
}

TEST(VSelector, ChildLoopIsServedByItsParentOrTurnedAlone) {
  const auto parent = MakeObject<VSelector>();
  auto child = MakeObject<VSelector>(parent.Get());
  const auto outer = MakeObject<End>(*parent), waiting = MakeObject<End>(*parent);
  const auto inner = MakeObject<End>(*child);
  int innerCalls = 0, outerCalls = 0;

  outer->MakeReadable();
  waiting->MakeReadable();
  inner->MakeReadable();
  // Runs inside a turn of the parent that has also found waiting and inner ready. Turning the
  // child from here serves the child's descriptor and queue only; the parent's own call and
  // waiting have to stay untouched until this handler returns.
  outer->onRead = [&] {
    parent->QueueCall([&] { ++outerCalls; });
    std::thread([&] { child->QueueCall([&] { ++innerCalls; }); }).join();
    while (inner->reads == 0) child->RunOnce(nullptr, kLimitMs);
    EXPECT_EQ(child->RunOnce(nullptr, 1), LoopResult::Continue);  // returns at the time limit
    EXPECT_EQ(innerCalls, 1);
    EXPECT_EQ(outerCalls, 0);
    EXPECT_EQ(waiting->reads, 0);
  };
  parent->RunOnce(nullptr, kLimitMs);
  EXPECT_EQ(inner->reads, 1);  // and not again from what the parent had found before
  EXPECT_EQ(waiting->reads, 1);

  inner->MakeReadable();
  // The thread is joined first, so the call is in the child's queue before the parent turns. The
  // parent alone must then serve both the queue and the descriptor of its child.
  std::thread([&] { child->QueueCall([&] { ++innerCalls; }); }).join();
  while (inner->reads < 2 || innerCalls < 2) parent->RunOnce(nullptr, kLimitMs);
  EXPECT_EQ(outerCalls, 1);

  // A handler may release a child loop that has ready descriptors in the same turn.
  outer->MakeReadable();
  inner->MakeReadable();
  outer->onRead = [&] {
    child->Unregister(inner->fd);
    child.Release();
  };
  parent->RunOnce(nullptr, kLimitMs);
  // The byte sent to inner stays unread, since its registration ended before its event was
  // delivered.
  EXPECT_EQ(inner->reads, 2);
}

TEST(VSelector, ForkedProcessStartsWithItsOwnQueueAndWakeUps) {
  const auto loop = MakeObject<VSelector>();
  const auto nested = MakeObject<VSelector>(loop.Get());
  int ran = 0;
  // Queued before the fork, so the child process inherits a copy of it. ResetAfterFork must
  // discard that copy, or ran would be 1 after the child's first turn.
  loop->QueueCall([&] { ++ran; });
  nested->Wake();
  EXPECT_EQ(RunInChild([&] {
              loop->ResetAfterFork();
              loop->RunOnce();  // returns at once, as a signal may have come since the fork
              if (ran != 0) return false;
              std::thread([&] { nested->QueueCall([&] { ++ran; }); }).join();
              loop->RunOnce();
              exit(ran == 1 ? 0 : 1);  // not _exit, so that leak checkers run
            }),
            0);

  // If the child had emptied a wake-up channel shared with this process, the Wake from before the
  // fork would be lost and this wait would run to its limit.
  const auto start = Clock::now();
  nested->RunOnce(nullptr, kLimitMs);  // still awake
  EXPECT_LT(Clock::now() - start, std::chrono::milliseconds(kLimitMs));
}

}  // namespace
