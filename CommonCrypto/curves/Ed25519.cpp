/*
 * Makes Ed25519 key pairs, signs and verifies. Key making and signing both expand the seed into a
 * scalar and a nonce prefix and multiply the base point by secret scalars, wiping these
 * afterwards. Verifying handles public values only, so it may use the variable-time functions. A
 * signature is the encoded nonce point R followed by the scalar S.
 */
#include "CommonCrypto/curves/Ed25519.h"

#include <fcntl.h>
#include <string.h>
#include <unistd.h>

#include "CommonCrypto/curves/Edwards25519.h"
#include "CommonCrypto/curves/Scalar25519.h"
#include "CommonCrypto/curves/Sha512.h"

namespace {

// What a seed stands for: the secret scalar, and the prefix that makes each signature's nonce.
class ExpandedSeed {
 public:
  explicit ExpandedSeed(const uint8_t seed[32]) {
    Sha512 hash;
    hash.Update(seed, 32);
    hash.Final(bytes_);
    // Makes the scalar a multiple of 8 with bit 254 set and bit 255 clear, which keeps it below
    // the 2^255 that GeScalarMultBase requires. A last byte of 0xff becomes 0x7f, and 0x00 becomes
    // 0x40.
    bytes_[0] &= 248;
    bytes_[31] = (bytes_[31] & 63) | 64;
  }
  ~ExpandedSeed() { explicit_bzero(bytes_, sizeof bytes_); }

  const uint8_t* Scalar() const { return bytes_; }
  const uint8_t* Prefix() const { return bytes_ + 32; }

 private:
  uint8_t bytes_[64];
};

void EncodeMultipleOfBase(uint8_t encoded[32], const uint8_t scalar[32]) {
  GroupElementP3 point = GeScalarMultBase(scalar);
  GeToBytes(encoded, point);
  explicit_bzero(&point, sizeof point);
}

}  // namespace

bool Ed25519CreateSeed(uint8_t seed[32]) {
  const int device = open("/dev/urandom", O_RDONLY | O_CLOEXEC);
  if (device < 0) return false;
  const ssize_t got = read(device, seed, 32);
  close(device);
  return got == 32;
}

void Ed25519CreateKeyPair(uint8_t publicKey[32], uint8_t privateKey[64], const uint8_t seed[32]) {
  // The temporary lives until the call returns, so the pointer stays valid, and is then wiped.
  EncodeMultipleOfBase(publicKey, ExpandedSeed(seed).Scalar());
  // The seed may already lie at the start of `privateKey`, hence memmove.
  memmove(privateKey, seed, 32);
  memcpy(privateKey + 32, publicKey, 32);
}

void Ed25519Sign(uint8_t signature[64], const uint8_t* message, size_t length,
                 const uint8_t privateKey[64]) {
  const ExpandedSeed secret(privateKey);
  Sha512 hash;
  uint8_t nonce[64];
  hash.Update(secret.Prefix(), 32);
  hash.Update(message, length);
  hash.Final(nonce);
  ScReduce(nonce);
  EncodeMultipleOfBase(signature, nonce);

  uint8_t challenge[64];
  hash.Update(signature, 32);
  hash.Update(privateKey + 32, 32);
  hash.Update(message, length);
  hash.Final(challenge);
  ScReduce(challenge);
  // S = challenge * scalar + nonce, modulo the group order.
  ScMulAdd(signature + 32, challenge, secret.Scalar(), nonce);
  explicit_bzero(nonce, sizeof nonce);
}

bool Ed25519Verify(const uint8_t signature[64], const uint8_t* message, size_t length,
                   const uint8_t publicKey[32]) {
  // Without the first check, adding L to S would make a second valid signature of every one.
  if (!ScIsReduced(signature + 32)) return false;
  GroupElementP3 negatedKey;
  if (!GeFromBytesNegateVartime(negatedKey, publicKey)) return false;

  uint8_t challenge[64];
  Sha512 hash;
  hash.Update(signature, 32);
  hash.Update(publicKey, 32);
  hash.Update(message, length);
  hash.Final(challenge);
  ScReduce(challenge);

  uint8_t expected[32];
  // S * B - challenge * A gives R again if the signature is valid; comparing encodings spares
  // decoding R.
  GeToBytes(expected, GeDoubleScalarMultVartime(challenge, negatedKey, signature + 32));
  return memcmp(expected, signature, 32) == 0;
}
