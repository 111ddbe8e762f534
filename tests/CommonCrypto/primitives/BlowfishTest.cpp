/*
 * Compares Blowfish with Crypto++ on one block for each key length from 4 to 56 bytes, then
 * deciphers to get the block back.
 */
#include "CommonCrypto/primitives/Blowfish.h"

#include <cryptopp/blowfish.h>
#include <gtest/gtest.h>

#include "CommonCrypto/primitives/ByteOrder.h"
#include "tests/CommonCrypto/Bytes.h"

TEST(Blowfish, AgreesWithAnotherImplementation) {
  RandomInput random;
  for (size_t keyLength = 4; keyLength <= 56; ++keyLength) {
    const auto key = random.Bytes(keyLength), block = random.Bytes(8);
    uint8_t expected[8];
    CryptoPP::BlowfishEncryption(key.data(), key.size()).ProcessBlock(block.data(), expected);

    Blowfish cipher;
    cipher.Expand0State(key);
    // The cipher works on two 32-bit halves, Crypto++ on bytes; loading the high byte first makes
    // both see the same block.
    const auto left = LoadBig<uint32_t>(&block[0]), right = LoadBig<uint32_t>(&block[4]);
    uint32_t l = left, r = right;
    cipher.Encipher(l, r);
    EXPECT_EQ(l, LoadBig<uint32_t>(expected));
    EXPECT_EQ(r, LoadBig<uint32_t>(expected + 4));
    cipher.Decipher(l, r);
    EXPECT_EQ(l, left);
    EXPECT_EQ(r, right);
  }
}
