#include "Library/VUtils/system/Retry.h"

#include <gtest/gtest.h>

TEST(Retry, RepeatsWhatMayPassAndKeepsTheCause) {
  const auto failing = [](int error, int times, int& calls) {
    return [=, &calls] {
      if (calls++ >= times) return 7;
      errno = error;
      return -1;
    };
  };
  int calls = 0;
  EXPECT_EQ(Retry(failing(EAGAIN, 10, calls)), 7);  // so far without a pause
  EXPECT_EQ(errno, 0);

  calls = 0;
  EXPECT_EQ(Retry(failing(ENOENT, 1, calls)), -1);
  EXPECT_EQ(errno, ENOENT);

  calls = 0;
  EXPECT_EQ(Retry(failing(EAGAIN, 1, calls), IsInterrupted), -1);
  EXPECT_EQ(errno, EAGAIN);
}
