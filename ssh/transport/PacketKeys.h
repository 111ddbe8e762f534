#pragma once

#include "ssh/algorithms/AlgorithmRegistries.h"

namespace SSH2 {

// What protects the packets of one direction: an AEAD cipher alone, or a cipher with a MAC.
struct PacketKeys {
  std::unique_ptr<Cipher> cipher = CreateCipher("none");
  std::unique_ptr<Mac> mac = CreateMac("none");  // null with an AEAD cipher

  bool IsAead() const { return cipher->GetTagLength() > 0; }
  size_t GetTagLength() const { return IsAead() ? cipher->GetTagLength() : mac->GetTagLength(); }
  // The length travels apart from the blocks, and the tag covers what was encrypted.
  bool IsLengthApart() const { return IsAead() || mac->IsEncryptThenMac(); }
};

inline constexpr size_t kHeaderSize = kLengthSize + 1;  // the length, and that of the padding
inline constexpr size_t kLeastPadding = 4;
// The largest packet that every peer must take, from its length to its tag.
inline constexpr size_t kStandardPacketSize = 35000;

}  // namespace SSH2
