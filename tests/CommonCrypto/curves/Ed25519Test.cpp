/*
 * Checks Ed25519 key creation, signing and verification against published vectors, against OpenSSL
 * on repeatable pseudo-random input, and with altered input that must be refused. KeyPair turns a
 * seed into both keys and signs with the private one, and Verify wraps the checking call, so the
 * tests handle byte vectors instead of pointers. The last test stands apart: it asks for fresh
 * seeds and, for the length of one call, changes a limit that holds for the whole process.
 */
#include "CommonCrypto/curves/Ed25519.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <sys/resource.h>

#include <string>

#include "tests/CommonCrypto/Bytes.h"

namespace {

// The member initialisers give both vectors their full size before the constructor body runs,
// which it needs because the call writes through data().
struct KeyPair {
  Bytes publicKey = Bytes(32), privateKey = Bytes(64);

  explicit KeyPair(const Bytes& seed) {
    Ed25519CreateKeyPair(publicKey.data(), privateKey.data(), seed.data());
  }

  // An empty message goes in as size 0 with a data pointer that may be null; the first published
  // case takes this path.
  Bytes Sign(const Bytes& message) const {
    Bytes signature(64);
    Ed25519Sign(signature.data(), message.data(), message.size(), privateKey.data());
    return signature;
  }
};

bool Verify(const Bytes& signature, const Bytes& message, const Bytes& publicKey) {
  return Ed25519Verify(signature.data(), message.data(), message.size(), publicKey.data());
}

TEST(Ed25519Test, GivesThePublishedKeysAndSignatures) {
  const struct {
    const char *seed, *publicKey, *message, *signature;
  } cases[] = {
      {"9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60",
       "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a", "",
       "e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e06522490155"
       "5fb8821590a33bacc61e39701cf9b46bd25bf5f0595bbe24655141438e7a100b"},
      {"4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb",
       "3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c", "72",
       "92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da"
       "085ac1e43e15996e458f3613d0f11d8c387b2eaeb4302aeeb00d291612bb0c00"},
      {"c5aa8df43f9f837bedb7442f31dcb7b166d38535076f094b85ce3a2e0b4458f7",
       "fc51cd8e6218a1a38da47ed00230f0580816ed13ba3303ac5deb911548908025", "af82",
       "6291d657deec24024827e69c3abe01a30ce548a284743a445e3680d7db5ac3ac"
       "18ff9b538d16f290ae67f760984dc6594a7c15e9716ed28dc027beceea1ec40a"},
      {"833fe62409237b9d62ec77587520911e9a759cec1d19755b7da901b96dca3d42",
       "ec172b93ad5e563bf4932c70e1245034c35467ef2efd4d64ebf819683467e2bf",
       "ddaf35a193617abacc417349ae20413112e6fa4e89a97ea20a9eeee64b55d39a"
       "2192992a274fc1a836ba3c23a3feebbd454d4423643ce80e2a9ac94fa54ca49f",
       "dc2a4459e7369633a52b1bf277839a00201009a3efbf3ecb69bea2186c26b589"
       "09351fc9ac90b3ecfdfbc7c66431e0303dca179c138ac17ad9bef1177331a704"},
  };
  for (const auto& c : cases) {
    const KeyPair pair(FromHex(c.seed));
    EXPECT_EQ(pair.publicKey, FromHex(c.publicKey));
    // The private key is the 32-byte seed followed by the 32-byte public key, 64 bytes in all, so
    // signing needs no separate public key.
    EXPECT_EQ(pair.privateKey, FromHex(std::string(c.seed) + c.publicKey));
    EXPECT_EQ(pair.Sign(FromHex(c.message)), FromHex(c.signature));
    EXPECT_TRUE(Verify(FromHex(c.signature), FromHex(c.message), FromHex(c.publicKey)));
  }
}

TEST(Ed25519Test, AgreesWithOpenssl) {
  RandomInput random;
  EVP_MD_CTX* context = EVP_MD_CTX_new();
  for (size_t i = 0; i < 2000; ++i) {
    // Message lengths run from 0 to 299 and start over: round 300 signs an empty message again,
    // with another seed.
    const Bytes seed = random.Bytes(32), message = random.Bytes(i % 300);
    const KeyPair pair(seed);
    const Bytes signature = pair.Sign(message);

    EVP_PKEY* key = EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, seed.data(), 32);
    Bytes publicKey(32), expected(64);
    // The size goes in as the room in the buffer and comes back as the bytes written, so it is set
    // anew before the signature below.
    size_t size = publicKey.size();
    EVP_PKEY_get_raw_public_key(key, publicKey.data(), &size);
    ASSERT_EQ(pair.publicKey, publicKey);
    size = expected.size();
    // No digest is named because Ed25519 does its own hashing; the message must then go through
    // the one-shot EVP_DigestSign.
    EVP_DigestSignInit(context, nullptr, nullptr, nullptr, key);
    EVP_DigestSign(context, expected.data(), &size, message.data(), message.size());
    ASSERT_EQ(signature, expected);
    ASSERT_TRUE(Verify(expected, message, publicKey));
    // Clears the state of this round, so that the next round can start the same context with
    // another key.
    EVP_MD_CTX_reset(context);
    EVP_PKEY_free(key);
  }
  EVP_MD_CTX_free(context);
}

TEST(Ed25519Test, RefusesWhatWasNotSigned) {
  RandomInput random;
  const KeyPair pair(random.Bytes(32));
  const Bytes message = random.Bytes(20), signature = pair.Sign(message);
  ASSERT_TRUE(Verify(signature, message, pair.publicKey));

  // Takes its bytes by value, so the caller's vector stays intact. Bit 10, for example, is bit 2
  // of byte 1, changed with the mask 4.
  const auto flipped = [](Bytes bytes, size_t bit) {
    bytes[bit / 8] ^= static_cast<uint8_t>(1 << (bit % 8));
    return bytes;
  };
  // Bits 0 to 255 alter the encoded point in the first half, bits 256 to 511 the scalar in the
  // second.
  for (size_t bit = 0; bit < 8 * signature.size(); ++bit) {
    EXPECT_FALSE(Verify(flipped(signature, bit), message, pair.publicKey)) << bit;
  }
  for (size_t bit = 0; bit < 8 * message.size(); ++bit) {
    EXPECT_FALSE(Verify(signature, flipped(message, bit), pair.publicKey)) << bit;
  }
  for (size_t bit = 0; bit < 8 * pair.publicKey.size(); ++bit) {
    EXPECT_FALSE(Verify(signature, message, flipped(pair.publicKey, bit))) << bit;
  }
  EXPECT_FALSE(Verify(signature, Bytes(message.begin(), message.end() - 1), pair.publicKey));
  EXPECT_FALSE(Verify(signature, message, KeyPair(random.Bytes(32)).publicKey));

  // S + L satisfies the equation as S does, but is no valid encoding.
  Bytes malleated = signature;
  // The group order L, lowest byte first, as the scalar in the signature is stored.
  const Bytes order = FromHex("edd3f55c1a631258d69cf7a2def9de1400000000000000000000000000000010");
  // Adds L to the second half of the signature, byte by byte from the lowest. A byte 0xf0 plus
  // 0xed makes 0x1dd: 0xdd is stored and 1 carried. The scalar is below L and L below 2^253, so
  // the sum fits in 32 bytes and no carry is left at the end.
  for (int i = 0, carry = 0; i < 32; ++i) {
    carry += malleated[32 + i] + order[i];
    malleated[32 + i] = static_cast<uint8_t>(carry);
    carry >>= 8;
  }
  EXPECT_FALSE(Verify(malleated, message, pair.publicKey));
}

TEST(Ed25519Test, SeedsDifferAndFailWithoutTheDevice) {
  Bytes first(32), second(32);
  EXPECT_TRUE(Ed25519CreateSeed(first.data()));
  EXPECT_TRUE(Ed25519CreateSeed(second.data()));
  EXPECT_NE(first, second);

  rlimit files;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &files), 0);
  // A soft limit of 0 stops new descriptors from being opened, while those already open keep
  // working. The hard limit stays as it was, since an unprivileged process could not raise it
  // again.
  const rlimit none = {0, files.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
  // The result is kept and judged only after the limit is restored, so that reporting a failure
  // does not run without descriptors.
  const bool isMade = Ed25519CreateSeed(first.data());
  setrlimit(RLIMIT_NOFILE, &files);
  EXPECT_FALSE(isMade);
}

}  // namespace
