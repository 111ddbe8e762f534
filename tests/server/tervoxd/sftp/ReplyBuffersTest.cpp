/*
 * Checks that ReplyBuffers hands out a packet's memory again once that packet is released, and
 * other memory while it is still held.
 */
#include "server/tervoxd/sftp/ReplyBuffers.h"

#include <gtest/gtest.h>

TEST(ReplyBuffersTest, ReusesOnlyWhatHasBeenSent) {
  constexpr size_t kSize = 32 * 1024;
  ReplyBuffers buffers(4 * kSize);
  SSH2::SSHPacketPointer first = buffers.Take(kSize);
  const uint8_t* const room = first->PutRoom(kSize);
  const SSH2::SSHPacketPointer second = buffers.Take(kSize);
  EXPECT_NE(second->PutRoom(kSize), room);

  first.Release();
  const SSH2::SSHPacketPointer third = buffers.Take(4 * kSize);
  EXPECT_EQ(third->PutRoom(4 * kSize), room);
}
