/*
 * Checks the AES-CBC ciphers against published vectors, and checks how much input they take when
 * there is little room for output. A helper feeds a text in pieces of a given size and gathers the
 * output, so that the result can be compared however the text was cut. No padding is added: 64
 * bytes go in and 64 come out.
 */
#include "CommonCrypto/CipherAes.h"

#include <gtest/gtest.h>

#include "tests/CommonCrypto/Bytes.h"

using CryptUtils::CipherAes;
using CryptUtils::CipherDirection;

static const Bytes kIv = FromHex("000102030405060708090a0b0c0d0e0f");
static const Bytes kPlain = FromHex(
    "6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51"
    "30c81c46a35ce411e5fbc1191a0a52eff69f2445df4f9b17ad2b417be66c3710");

// NIST SP 800-38A, F.2.
static const struct {
  const char* name;
  Bytes key, ciphertext;
} kCases[] = {
    {"aes128-cbc", FromHex("2b7e151628aed2a6abf7158809cf4f3c"),
     FromHex("7649abac8119b246cee98e9b12e9197d5086cb9b507219ee95db113a917678b2"
             "73bed6b8e3c1743b7116e69e222295163ff1caa1681fac09120eca307586e1a7")},
    {"aes192-cbc", FromHex("8e73b0f7da0e6452c810f32b809079e562f8ead2522c6b7b"),
     FromHex("4f021db243bc633d7178183a9fa071e8b4d9ada9ad7dedf4e5e738763f69145a"
             "571b242012fb7ae07fa9baac3df102e008b0e27988598881d920a9e64f5615cd")},
    {"aes256-cbc", FromHex("603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4"),
     FromHex("f58c4c04d6e5f1ba779eabfb5f7bfbd69cfc4e967edb808d679f777bc6702c7d"
             "39f23369a9d9bacfa530e26304231461b2eb05e2c39be9fcda6c19078c6a9d1b")},
};

// Goes on from where Process stopped, by its consumed and written counts, so a piece needn't be
// taken whole.
static Bytes InPieces(CipherAes& cipher, const Bytes& in, size_t piece) {
  Bytes out(in.size());
  size_t written = 0;
  for (size_t offset = 0; offset < in.size();) {
    const size_t length = std::min(piece, in.size() - offset);
    const auto progress = cipher.Process(&out[written], out.size() - written, &in[offset], length);
    // Without this, a cipher that takes nothing would keep the loop running forever; now the short
    // result fails the comparison.
    if (progress.consumed == 0) break;
    written += progress.written;
    offset += progress.consumed;
  }
  out.resize(written);
  return out;
}

TEST(CipherAes, GivesThePublishedCiphertextHoweverTheDataIsDivided) {
  for (const auto& test : kCases) {
    EXPECT_EQ(CryptUtils::GetCipherKeyLength(test.name), test.key.size());
    const auto create = [&](CipherDirection direction) {
      return CryptUtils::CreateCipher(test.name, direction, test.key.data(), kIv.data());
    };
    // Sizes below, at and above the block of 16 bytes. With pieces of 5 the first block is
    // complete only in the fourth, when 20 bytes have come in.
    for (const size_t piece : {1, 5, 16, 20, 33, 64}) {
      const auto encrypting = create(CipherDirection::Encrypt);
      const auto decrypting = create(CipherDirection::Decrypt);
      EXPECT_EQ(InPieces(*encrypting, kPlain, piece), test.ciphertext) << test.name << piece;
      EXPECT_EQ(InPieces(*decrypting, test.ciphertext, piece), kPlain) << test.name << piece;
    }
  }
  // Names have to match in case too.
  EXPECT_FALSE(CryptUtils::CreateCipher("AES256-CBC", CipherDirection::Encrypt, nullptr, nullptr));
}

TEST(CipherAes, LeavesToTheCallerWhatHasNoRoom) {
  const auto& test = kCases[0];
  CipherAes cipher(CipherDirection::Encrypt, test.key.data(), test.key.size(), kIv.data());
  Bytes out(64);
  // The calls share one cipher, so each starts with what the one before left buffered.
  const auto expect = [&](size_t room, size_t length, size_t written, size_t consumed,
                          size_t buffered) {
    const auto progress = cipher.Process(out.data(), room, kPlain.data(), length);
    EXPECT_EQ(progress.written, written);
    EXPECT_EQ(progress.consumed, consumed);
    EXPECT_EQ(cipher.GetBufferedCount(), buffered);
  };
  // No block fits in 15 bytes, and the input isn't even buffered.
  expect(15, 16, 0, 0, 0);
  // One block of 16 goes out and the other 4 bytes wait inside.
  expect(32, 20, 16, 20, 4);
  expect(20, 40, 16, 12, 0);  // the buffered block, with no room for another
  // Nothing is buffered now, so the whole block comes from the input.
  expect(20, 40, 16, 16, 0);
}
