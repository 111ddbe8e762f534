/*
 * Compares AES on single blocks with Crypto++, through the engine reported as best and the table
 * one, encrypting and then decrypting in place.
 */
#include "CommonCrypto/primitives/Aes.h"

#include <cryptopp/aes.h>
#include <gtest/gtest.h>

#include "tests/CommonCrypto/Bytes.h"

TEST(Aes, BothEnginesAgreeWithAnotherImplementation) {
  RandomInput random;
  for (int run = 0; run < 300; ++run) {
    // Key sizes take turns at 16, 24 and 32 bytes; run 4 gives 24.
    const Bytes key = random.Bytes(16 + run % 3 * 8), plain = random.Bytes(16);
    Bytes expected(16);
    CryptoPP::AES::Encryption(key.data(), key.size()).ProcessBlock(plain.data(), expected.data());
    for (const Aes::Engine engine : {Aes::GetBestEngine(), Aes::Engine::Tables}) {
      const Aes cipher(key, engine);
      Bytes block = plain;
      cipher.EncryptBlock(block.data(), block.data());
      ASSERT_EQ(block, expected) << key.size();
      cipher.DecryptBlock(block.data(), block.data());
      ASSERT_EQ(block, plain) << key.size();
    }
  }
  // A key of 20 bytes fits no AES variant, so the object must test as false.
  EXPECT_FALSE(Aes(Bytes(20)));
}
