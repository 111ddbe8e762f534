#pragma once

#include <cryptopp/cryptlib.h>

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

namespace CryptUtils {

// A hash function chosen by name: "md5", "sha1", "sha224", "sha256", "sha384" or "sha512", written
// exactly so. It hashes any number of messages in turn.
class Hasher {
 public:
  explicit Hasher(const char* name);

  // False for any other name. Nothing else may be called then.
  explicit operator bool() const { return hash_ != nullptr; }

  size_t GetDigestSize() const { return hash_->DigestSize(); }

  void Update(const void* data, size_t length) {
    hash_->Update(static_cast<const uint8_t*>(data), length);
  }

  // Writes the digest and starts anew. False, with nothing changed, when `room` is below its size.
  [[nodiscard]] bool Final(uint8_t* out, size_t room);

 private:
  std::unique_ptr<CryptoPP::HashTransformation> hash_;
};

}  // namespace CryptUtils

// The digest of one range. `*outLength` is the room in `out` and becomes the digest's size, also
// when the room was too small; that answers false. A null `out` only asks for the size. An unknown
// name and null data answer false with size 0.
bool ComputeDigest(const void* data, size_t length, const char* name, uint8_t* out,
                   size_t* outLength);

std::array<uint8_t, 32> ComputeSha256(std::string_view data);
// The first half of that digest, as a key for tables: nobody can make two texts that share one.
std::array<uint64_t, 2> ComputeShortHash(std::string_view data);

// HMAC with SHA-256.
std::array<uint8_t, 32> ComputeHmac(std::span<const uint8_t> data, std::span<const uint8_t> key);
