#pragma once

#include <span>
#include <vector>

#include "ssh/algorithms/Compression.h"
#include "ssh/transport/PacketKeys.h"

namespace SSH2 {

// Takes the peer's packets out of the bytes that arrive, and deciphers them where they lie. Nothing
// of a packet is handed out, inflated or looked at beyond its length before its tag was checked.
class PacketReader {
 public:
  enum class Result {
    Incomplete,  // more bytes have to come
    Packet,
    InvalidLength,  // the bytes are still as they came
    InvalidPadding,
    InvalidTag,
    InvalidCompression,
  };

  // `received` begins at the packet's first byte; after Incomplete the caller passes the unconsumed
  // bytes again, with more behind them. Not to be called again after a failure.
  Result Read(std::span<uint8_t> received);

  // How many bytes of `received` the caller may drop.
  size_t GetConsumed() const { return consumed_; }
  // The size of the packet in progress with its tag, once it is known.
  size_t GetPacketSize() const { return length_ ? length_ + keys_.GetTagLength() : 0; }
  // Of the last packet. Valid until its bytes are overwritten or the next one is read.
  std::span<uint8_t> GetPayload() const { return payload_; }
  std::span<const uint8_t> GetHeader() const { return header_; }
  uint32_t GetSequence() const { return packetSequence_; }

  // For the packets that follow.
  void SetKeys(PacketKeys keys) { keys_ = std::move(keys); }
  void RestartSequence() { sequence_ = 0; }
  void SetDecompressor(std::unique_ptr<Decompressor> decompressor) {
    decompressor_ = std::move(decompressor);
  }
  Decompressor* GetDecompressor() const { return decompressor_.get(); }

 private:
  size_t GetLongestPacket() const;
  // Both answer Packet as soon as the length is known and valid.
  Result ReadLength(std::span<uint8_t> received);
  Result ReadFirstBlock(std::span<uint8_t> received);
  bool Open(uint8_t* packet);
  Result TakePayload(uint8_t* packet);
  Result Fail(Result reason, size_t available);
  Result Discard(size_t available);

  PacketKeys keys_;
  uint32_t sequence_ = 0;
  std::unique_ptr<Decompressor> decompressor_;

  size_t length_ = 0;   // of the packet in progress without its tag; 0 until it is known
  size_t opened_ = 0;   // bytes at its beginning that are deciphered already
  size_t discard_ = 0;  // bytes to wait for before a failure shows
  size_t consumed_ = 0;
  uint32_t packetSequence_ = 0;
  uint8_t header_[kHeaderSize] = {};
  std::span<uint8_t> payload_;
  std::vector<uint8_t> inflated_;
};

}  // namespace SSH2
