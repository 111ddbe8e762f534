/*
 * Drives Retry with functions that fail a set number of times or for a set period before returning
 * 7.
 */
#include "Library/VUtils/system/Retry.h"

#include <gtest/gtest.h>

#include <chrono>

TEST(Retry, RepeatsWhatMayPassAndKeepsTheCause) {
  const auto failing = [](int error, int times, int& calls) {
    return [=, &calls] {
      if (calls++ >= times) return 7;
      errno = error;
      return -1;
    };
  };
  int calls = 0;
  // One failure would be followed by 7, so -1 proves that there was no second call.
  EXPECT_EQ(Retry(failing(ENOENT, 1, calls)), -1);
  EXPECT_EQ(errno, ENOENT);

  calls = 0;
  // The same EAGAIN that the default condition repeats is final under IsInterrupted.
  EXPECT_EQ(Retry(failing(EAGAIN, 1, calls), IsInterrupted), -1);
  EXPECT_EQ(errno, EAGAIN);
}

TEST(Retry, WaitsForALeaseAsLongAsItTakes) {
  using namespace std::chrono_literals;
  const auto start = std::chrono::steady_clock::now();
  const auto open = [start] {
    errno = EAGAIN;
    return std::chrono::steady_clock::now() - start < 30ms ? -1 : 7;
  };
  EXPECT_EQ(Retry(open), 7);
  EXPECT_LT(std::chrono::steady_clock::now() - start, 2s);
}
