#include "ssh/algorithms/Hasher.h"

#include <gtest/gtest.h>

#include "ssh/algorithms/AlgorithmMessages.h"

TEST(CreateHasher, NamesWhatItDoesNotSupport) {
  CarryMessages({kAlgorithmMessages});
  VReportMessageParams error;
  EXPECT_TRUE(SSH2::CreateHasher("sha256", error));
  EXPECT_FALSE(SSH2::CreateHasher("SHA256", error));
  EXPECT_EQ(error.GetMessageId(), 0xE11000E3);
  EXPECT_STREQ(error.GetText(), L"The algorithm name 'SHA256' is not supported.\n");
}
