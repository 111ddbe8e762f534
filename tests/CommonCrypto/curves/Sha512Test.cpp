#include "CommonCrypto/curves/Sha512.h"

#include <gtest/gtest.h>
#include <openssl/sha.h>

#include <algorithm>

#include "tests/CommonCrypto/Bytes.h"

namespace {

// Every length up to three blocks, so every way the padding can fall, in pieces of several sizes.
TEST(Sha512Test, AgreesWithOpensslForEveryPaddingAndSplit) {
  const Bytes message = RandomInput().Bytes(3 * 128);
  Sha512 hash;  // starts anew after each digest
  for (size_t size = 0; size <= message.size(); ++size) {
    Bytes expected(64), digest(64);
    SHA512(message.data(), size, expected.data());
    for (const size_t piece : {1, 64, 127, 129, 384}) {
      for (size_t done = 0; done < size; done += piece) {
        hash.Update(message.data() + done, std::min(piece, size - done));
      }
      hash.Final(digest.data());
      ASSERT_EQ(digest, expected) << size << " bytes in pieces of " << piece;
    }
  }
}

}  // namespace
