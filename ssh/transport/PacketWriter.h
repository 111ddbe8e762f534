#pragma once

#include <span>
#include <vector>

#include "ssh/algorithms/Compression.h"
#include "ssh/packet/ISSHPacket.h"
#include "ssh/transport/PacketKeys.h"

namespace SSH2 {

// Turns packets into what travels: compressed, padded, encrypted and with their tag.
class PacketWriter {
 public:
  // How many bytes the packet will take, given the length of its payload. 0 if compressing fails.
  size_t Prepare(const ISSHPacket& packet, size_t payloadLength);
  // Writes the prepared packet to `out`. False when there are no random bytes for its padding.
  bool Write(const ISSHPacket& packet, uint8_t* out);

  // For the packets that follow.
  void SetKeys(PacketKeys keys) { keys_ = std::move(keys); }
  void RestartSequence() { sequence_ = 0; }
  void SetCompressor(std::unique_ptr<Compressor> compressor) {
    compressor_ = std::move(compressor);
  }
  Compressor* GetCompressor() const { return compressor_.get(); }

 private:
  bool Compress(const ISSHPacket& packet, size_t payloadLength);
  void Protect(uint8_t* packet, size_t length);

  PacketKeys keys_;
  uint32_t sequence_ = 0;
  std::unique_ptr<Compressor> compressor_;

  size_t payloadLength_ = 0;         // of the prepared packet
  std::vector<uint8_t> compressed_;  // its payload; empty when it goes out as it is
  std::vector<uint8_t> scratch_;
};

}  // namespace SSH2
