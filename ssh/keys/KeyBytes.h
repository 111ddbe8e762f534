#pragma once

#include <cryptopp/secblock.h>

#include <string_view>

#include "ssh/packet/SSHPacket.h"

namespace SSH2 {

// Bytes that are wiped when they are freed: private keys and what they are made from.
using SecureBytes = CryptoPP::SecByteBlock;

inline SSHPacket::Bytes AsBytes(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}
inline SSHPacket::Bytes AsBytes(const SecureBytes& bytes) {
  return {bytes.data(), bytes.size()};
}
inline std::string_view AsText(SSHPacket::Bytes bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// False when the text ends inside a group of four characters.
bool DecodeBase64(std::string_view text, SecureBytes& out);

}  // namespace SSH2
