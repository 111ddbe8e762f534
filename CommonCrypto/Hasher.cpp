/*
 * Computes digests through Crypto++, either by name and in pieces with Hasher or in one call with
 * the free functions. The name picks a factory from kHashes; a name that isn't there leaves the
 * Hasher without an object, which callers must test first. ComputeSha256, ComputeShortHash and
 * ComputeHmac use SHA-256 directly and skip the table.
 */
#include "CommonCrypto/Hasher.h"

#include <cryptopp/hmac.h>
#include <cryptopp/sha.h>

#include <cstring>

// Has to precede md5.h, which otherwise issues a compiler warning.
#define CRYPTOPP_ENABLE_NAMESPACE_WEAK 1
#include <cryptopp/md5.h>

namespace CryptUtils {

template <class Hash>
static std::unique_ptr<CryptoPP::HashTransformation> Make() {
  return std::make_unique<Hash>();
}

static constexpr struct {
  std::string_view name;
  std::unique_ptr<CryptoPP::HashTransformation> (*make)();
} kHashes[] = {
    {"md5", Make<CryptoPP::Weak1::MD5>}, {"sha1", Make<CryptoPP::SHA1>},
    {"sha224", Make<CryptoPP::SHA224>},  {"sha256", Make<CryptoPP::SHA256>},
    {"sha384", Make<CryptoPP::SHA384>},  {"sha512", Make<CryptoPP::SHA512>},
};

Hasher::Hasher(const char* name) {
  for (const auto& hash : kHashes) {
    if (hash.name == name) hash_ = hash.make();
  }
}

bool Hasher::Final(uint8_t* out, size_t room) {
  // Checked before the hash is finished, so the caller can try again with more room and lose
  // nothing.
  if (room < GetDigestSize()) return false;
  hash_->Final(out);
  return true;
}

}  // namespace CryptUtils

bool ComputeDigest(const void* data, size_t length, const char* name, uint8_t* out,
                   size_t* outLength) {
  const size_t room = *outLength;
  *outLength = 0;
  if (!data || !name) return false;
  CryptUtils::Hasher hasher(name);
  if (!hasher) return false;

  *outLength = hasher.GetDigestSize();
  // The size is already set and stays so on failure: "sha256" with room for 20 bytes answers false
  // with 32.
  if (!out) return true;
  hasher.Update(data, length);
  return hasher.Final(out, room);
}

std::array<uint8_t, 32> ComputeSha256(std::string_view data) {
  std::array<uint8_t, 32> digest;
  CryptoPP::SHA256().CalculateDigest(digest.data(), reinterpret_cast<const uint8_t*>(data.data()),
                                     data.size());
  return digest;
}

std::array<uint64_t, 2> ComputeShortHash(std::string_view data) {
  std::array<uint64_t, 2> key;
  // Copies the first 16 digest bytes as they lie in memory, so the two numbers depend on the
  // machine's byte order.
  std::memcpy(&key, ComputeSha256(data).data(), sizeof key);
  return key;
}

std::array<uint8_t, 32> ComputeHmac(std::span<const uint8_t> data, std::span<const uint8_t> key) {
  std::array<uint8_t, 32> code;
  CryptoPP::HMAC<CryptoPP::SHA256>(key.data(), key.size())
      .CalculateDigest(code.data(), data.data(), data.size());
  return code;
}
