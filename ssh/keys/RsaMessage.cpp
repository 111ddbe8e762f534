/*
 * Builds the padded block that an RSA signature covers. The signature's name selects a row of the
 * table, whose hash and prefix make the digest info; padding then fills the block up to the
 * modulus length. An empty vector reports failure at either stage.
 */
#include "ssh/keys/RsaMessage.h"

#include <algorithm>

#include "CommonCrypto/Hasher.h"

namespace SSH2 {

using namespace std::string_view_literals;

// The DER that names the hash stands before the digest.
static constexpr struct {
  std::string_view signature;
  const char* hash;
  size_t digestLength;
  // A view made with sv keeps the zero bytes inside these literals, where a plain C string would
  // end at the first.
  std::string_view prefix;
} kHashKinds[] = {
    {"ssh-rsa", "sha1", 20, "\x30\x21\x30\x09\x06\x05\x2b\x0e\x03\x02\x1a\x05\x00\x04\x14"sv},
    {"rsa-sha2-256", "sha256", 32,
     "\x30\x31\x30\x0d\x06\x09\x60\x86\x48\x01\x65\x03\x04\x02\x01\x05\x00\x04\x20"sv},
    {"rsa-sha2-512", "sha512", 64,
     "\x30\x51\x30\x0d\x06\x09\x60\x86\x48\x01\x65\x03\x04\x02\x03\x05\x00\x04\x40"sv},
};

std::vector<uint8_t> EncodeDigestInfo(std::string_view signatureName, SSHPacket::Bytes data) {
  for (const auto& kind : kHashKinds) {
    if (kind.signature != signatureName) continue;
    std::vector<uint8_t> info(kind.prefix.size() + kind.digestLength);
    uint8_t* digest = std::ranges::copy(kind.prefix, info.data()).out;
    CryptUtils::Hasher hasher(kind.hash);
    hasher.Update(data.data(), data.size());
    (void)hasher.Final(digest, kind.digestLength);
    return info;
  }
  return {};
}

std::vector<uint8_t> EncodeRsaMessage(std::string_view signatureName, SSHPacket::Bytes data,
                                      size_t modulusLength) {
  constexpr size_t kLeastPadding = 11;  // 00 01, eight bytes FF, 00
  const std::vector<uint8_t> info = EncodeDigestInfo(signatureName, data);
  // For rsa-sha2-256 the info has 19 + 32 = 51 bytes, so the modulus needs at least 62.
  if (info.empty() || modulusLength < info.size() + kLeastPadding) return {};
  std::vector<uint8_t> message(modulusLength, 0xFF);
  message[0] = 0;
  message[1] = 1;
  uint8_t* end = message.data() + modulusLength - info.size();
  // With a modulus of 256 bytes and 51 of info, this zero lands at index 204, after 202 bytes of
  // FF.
  end[-1] = 0;
  std::ranges::copy(info, end);
  return message;
}

}  // namespace SSH2
