#include "server/vfs/CompletionWaiter.h"

#include <gtest/gtest.h>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "server/interfaces/RunAs.h"
#include "tests/support/ChildProcess.h"
#include "tests/support/FakeUser.h"

namespace {

using namespace std::chrono_literals;

// A process makes its loops once, so each test runs in a process of its own.
template <class Test>
void RunWithLoops(Test test) {
  const int status = RunInChild([&] {
    SetProcessLoop(MakeObject<VSelector>().Detach(), nullptr);
    test(*GetSelector(), GetRemoteLoop());
    return !testing::Test::HasFailure();
  });
  EXPECT_EQ(status, 0);
}

TEST(CompletionWaiter, RunsOnlyTheRemoteLoop) {
  RunWithLoops([](VSelector& own, VSelector& remote) {
    bool hasSessionGoneOn = false;
    own.QueueCall([&] { hasSessionGoneOn = true; });

    CompletionWaiter waiter(30s);
    std::optional<int> answer;
    remote.QueueCall([&, done = waiter.GetCompletion(answer)] {
      EXPECT_EQ(GetImpersonatedUser(), nullptr);
      remote.QueueCall([done] { done({}, 5); });
    });
    const UserPointer user = MakeObject<FakeUser>();
    RunAsUser(*user, [&] {
      EXPECT_TRUE(waiter.Wait());
      EXPECT_EQ(GetImpersonatedUser(), user.Get());
    });
    EXPECT_EQ(answer, 5);
    EXPECT_FALSE(hasSessionGoneOn);

    // While no caller waits, the session's loop runs the remote loop, too.
    bool isServed = false;
    remote.QueueCall([&] { isServed = true; });
    own.RunOnce(nullptr, 0);
    EXPECT_TRUE(isServed && hasSessionGoneOn);
  });
}

TEST(CompletionWaiter, AnswersThatComeTooLateAreDropped) {
  RunWithLoops([](VSelector&, VSelector&) {
    Completion<int> done;
    {
      CompletionWaiter waiter(0s);
      std::optional<int> answer;
      done = waiter.GetCompletion(answer);
      EXPECT_EQ(waiter.Wait().GetId(), uint32_t{ETIMEDOUT});
      done({}, 5);
      EXPECT_FALSE(answer);
    }
    done({}, 5);
  });
}

}  // namespace
