/*
 * Derives a key from a password by hashing with SHA-512 and a deliberately slow Blowfish step.
 * DeriveBcryptKey hashes the password once; for each 32-byte block of output it hashes the salt
 * with the block's number, runs BcryptHash `rounds` times and XORs the results. BcryptPbkdf adds
 * only the refusal of an empty password.
 */
#include "CommonCrypto/primitives/BcryptPbkdf.h"

#include <cryptopp/sha.h>
#include <string.h>

#include <array>

#include "CommonCrypto/primitives/Blowfish.h"
#include "CommonCrypto/primitives/ByteOrder.h"

namespace {

constexpr size_t kMaxSaltLength = 1 << 20;

// Bytes that are wiped at the end of their scope.
template <size_t kSize>
struct Secret : std::array<uint8_t, kSize> {
  // explicit_bzero is not optimized away, as a memset just before the end of an object's life may
  // be.
  ~Secret() { explicit_bzero(this->data(), kSize); }
};

using Sha512Digest = Secret<64>;
using Block = Secret<32>;

void BcryptHash(const Sha512Digest& password, const Sha512Digest& salt, Block& out) {
  Blowfish cipher;
  cipher.ExpandState(salt, password);
  for (int i = 0; i < 64; ++i) {
    cipher.Expand0State(salt);
    cipher.Expand0State(password);
  }

  static constexpr char kText[] = "OxychromaticBlowfishSwatDynamite";
  // The text is read as big-endian words but the result is stored little-endian; both orders are
  // part of the format.
  for (size_t i = 0; i < out.size(); i += 8) {
    uint32_t left = LoadBig<uint32_t>(kText + i), right = LoadBig<uint32_t>(kText + i + 4);
    for (int pass = 0; pass < 64; ++pass) cipher.Encipher(left, right);
    StoreLittle(&out[i], left);
    StoreLittle(&out[i + 4], right);
  }
}

}  // namespace

bool BcryptPbkdf(std::string_view password, std::string_view salt, uint8_t* key, size_t keyLength,
                 unsigned rounds) {
  return !password.empty() && DeriveBcryptKey(password, salt, key, keyLength, rounds);
}

bool DeriveBcryptKey(std::string_view password, std::string_view salt, uint8_t* key,
                     size_t keyLength, unsigned rounds) {
  if (rounds == 0 || salt.empty() || salt.size() > kMaxSaltLength) return false;

  CryptoPP::SHA512 hasher;
  const auto update = [&hasher](const auto& bytes) {
    hasher.Update(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
  };
  Sha512Digest passwordHash, saltHash;
  update(password);
  hasher.Final(passwordHash.data());

  // Each block's bytes are spread over the whole key, `stride` apart.
  const size_t stride = (keyLength + 31) / 32;
  for (size_t block = 0; block < stride; ++block) {
    std::array<uint8_t, 4> number;
    // Block numbers start at 1 and are hashed as four big-endian bytes.
    StoreBig(number.data(), static_cast<uint32_t>(block + 1));
    update(salt);
    update(number);
    hasher.Final(saltHash.data());

    Block last, sum;
    BcryptHash(passwordHash, saltHash, last);
    sum = last;
    // The first hash above counts as a round. Each further one is salted with the digest of the
    // result before it; Final has left the hasher ready for a new message.
    for (unsigned round = 1; round < rounds; ++round) {
      update(last);
      hasher.Final(saltHash.data());
      BcryptHash(passwordHash, saltHash, last);
      for (size_t i = 0; i < sum.size(); ++i) sum[i] ^= last[i];
    }
    for (size_t i = 0, at = block; at < keyLength; ++i, at += stride) key[at] = sum[i];
  }
  return true;
}
