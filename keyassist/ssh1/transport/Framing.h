// A packet is: uint32 length of payload and CRC, in clear; then, encrypted, 1 to 8 bytes of
// padding, the payload, and the CRC-32 of both. It is the payload that is compressed.

#pragma once

#include "keyassist/ssh1/transport/IPacketPump.h"
#include "ssh/algorithms/Cipher.h"
#include "ssh/algorithms/Compression.h"

namespace SSH1 {

class PacketReader {
 public:
  enum class Result { Packet, Incomplete, InvalidLength, Attack, InvalidCrc, InvalidCompression };

  // Reads the packet that `bytes` begin with, and decrypts it in place once it is whole.
  Result Read(std::span<uint8_t> bytes);
  size_t GetPacketSize() const { return size_; }  // of that packet; 0 while it isn't known
  SSHPacket::Bytes GetPayload() const { return payload_; }  // until the next Read

  void SetCipher(std::unique_ptr<SSH2::Cipher> cipher) { cipher_ = std::move(cipher); }
  bool EnableCompression();

 private:
  std::unique_ptr<SSH2::Cipher> cipher_;  // null: in clear
  std::unique_ptr<SSH2::Decompressor> decompressor_;
  size_t size_ = 0;
  SSHPacket::Bytes payload_;
  std::vector<uint8_t> inflated_;
};

class PacketWriter {
 public:
  // Appends the packet. 0, or the identifier of a failure.
  uint32_t Write(SSHPacket::Bytes payload, SSHPacket& out);

  void SetCipher(std::unique_ptr<SSH2::Cipher> cipher) { cipher_ = std::move(cipher); }
  bool EnableCompression(int level);
  bool IsCompressing() const { return compressor_ != nullptr; }

 private:
  std::unique_ptr<SSH2::Cipher> cipher_;  // null: in clear
  std::unique_ptr<SSH2::Compressor> compressor_;
  std::vector<uint8_t> deflated_;
};

}  // namespace SSH1
