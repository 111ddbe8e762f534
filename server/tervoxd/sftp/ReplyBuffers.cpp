#include "server/tervoxd/sftp/ReplyBuffers.h"

static constexpr size_t kSmallestReused = 16 * 1024;
static constexpr size_t kMostKept = 160;  // so many replies of 32 KiB are never unsent at once
static constexpr size_t kKeptWhenIdle = 4;

static bool HasOneReference(SSH2::SSHPacket& packet) {
  packet.AddRef();
  return packet.Release() == 1;
}

SSH2::SSHPacketPointer ReplyBuffers::Take(size_t size) {
  if (size < kSmallestReused || size > capacity_) return MakeObject<SSH2::SSHPacket>(size);
  // Begins at the first packet, which is the likeliest to be in the processor's cache.
  for (const SSH2::SSHPacketPointer& packet : packets_) {
    if (!HasOneReference(*packet)) continue;
    packet->Truncate(0);
    return packet;
  }
  if (packets_.size() == kMostKept) return MakeObject<SSH2::SSHPacket>(size);
  return packets_.emplace_back(MakeObject<SSH2::SSHPacket>(capacity_));
}

void ReplyBuffers::Trim() {
  if (packets_.size() > kKeptWhenIdle) packets_.resize(kKeptWhenIdle);
}
