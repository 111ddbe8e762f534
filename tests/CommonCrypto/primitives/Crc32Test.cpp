/*
 * Computes one checksum whole and again as 5 + 4 bytes, with the first result as the second start.
 */
#include "CommonCrypto/primitives/Crc32.h"

#include <gtest/gtest.h>

TEST(Crc32, InvertsNothingAndContinuesInPieces) {
  const uint8_t digits[] = {'1', '2', '3', '4', '5', '6', '7', '8', '9'};
  EXPECT_EQ(Crc32Update(digits, 9, 0), 0x2dfd2d88u);
  EXPECT_EQ(Crc32Update(digits + 5, 4, Crc32Update(digits, 5, 0)), 0x2dfd2d88u);
}
