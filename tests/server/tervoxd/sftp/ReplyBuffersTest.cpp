#include "server/tervoxd/sftp/ReplyBuffers.h"

#include <gtest/gtest.h>

#include <deque>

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

TEST(ReplyBuffersTest, KeepsNoMoreForManyChannels) {
  constexpr size_t kSize = 16 * 1024, kReplies = 160;
  std::deque<ReplyBuffers> channels;
  size_t kept = 0;
  while (channels.size() < 20) {
    ReplyBuffers& buffers = channels.emplace_back(kSize);
    std::vector<SSH2::SSHPacketPointer> unsent;
    while (unsent.size() < kReplies) unsent.push_back(buffers.Take(kSize));
    for (const auto& packet : unsent) {
      packet->AddRef();
      if (packet->Release() > 1) ++kept;
    }
  }
  EXPECT_GE(kept, kReplies);
  EXPECT_LT(kept, 1000u);
}
