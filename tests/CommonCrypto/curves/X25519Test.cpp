/*
 * Checks X25519 multiplication against published results, a chain of 1000 dependent rounds, and
 * OpenSSL. Multiply expects success, so it serves only inputs with a nonzero result; the points of
 * low order go to the function directly, because there a refusal is the right answer. Scalars and
 * coordinates are 32 bytes, lowest byte first.
 */
#include "CommonCrypto/curves/X25519.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>

#include <utility>

#include "tests/CommonCrypto/Bytes.h"

namespace {

// The coordinate 9 of the base point, from which public values are made.
const Bytes kBase = FromHex("0900000000000000000000000000000000000000000000000000000000000000");

// Uses EXPECT because ASSERT returns without a value and so cannot stand in a function that
// returns one. After a failure the caller still gets the buffer.
Bytes Multiply(const Bytes& scalar, const Bytes& u) {
  Bytes out(32);
  EXPECT_TRUE(X25519ScalarMult(out.data(), scalar.data(), u.data()));
  return out;
}

TEST(X25519Test, GivesThePublishedResults) {
  const struct {
    const char *scalar, *u, *result;
  } cases[] = {
      {"a546e36bf0527c9d3b16154b82465edd62144c0ac1fc5a18506a2244ba449ac4",
       "e6db6867583030db3594c1a424b15f7c726624ec26b3353b10a903a6d0ab1c4c",
       "c3da55379de9c6908e94ea4df28d084f32eccf03491c71f754b4075577a28552"},
      {"4b66e9d4d1b4673c5ad22691957d6af5c11b6421e0ea01d42ca4169e7918ba0d",
       "e5210f12786811d3f4b7959d0538ae2c31dbe7106fc03c3efc4cd549c715a493",
       "95cbde9476e8907d7aade45cb4b873f88b595a68799fa152e6f8f7647aac7957"},
      {"5dab087e624a8a4b79e17f8b83800ee66f3bb1292618b6fd1c2f8b27ff88e0eb",
       "8520f0098930a754748b7ddcb43ef75a0dbf3a0d26381af4eba4a98eaa9b4e6a",
       "4a5d9d5ba4ce2de1728e3bf480350f25e07e21c947d19e3376f09b3c1e161742"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Multiply(FromHex(c.scalar), FromHex(c.u)), FromHex(c.result));
  }

  // Each result becomes the next scalar, and the scalar just used becomes the next coordinate;
  // exchange does both by handing back the old k. After the first round k holds the product and u
  // is still 9. One wrong round spoils the rest of the chain.
  Bytes k = kBase, u = kBase;
  for (int i = 0; i < 1000; ++i) {
    Bytes next = Multiply(k, u);
    u = std::exchange(k, std::move(next));
  }
  EXPECT_EQ(k, FromHex("684cf59ba83309552800ef566f2f4d3c1c3887c49360e3875f2eb94d99532c51"));
}

// Three objects are created here and freed before the return. Deriving fails in OpenSSL when the
// secret would be zero, so the callers must keep to points that do not lead there.
Bytes OpensslMultiply(const Bytes& scalar, const Bytes& u) {
  EVP_PKEY* key = EVP_PKEY_new_raw_private_key(EVP_PKEY_X25519, nullptr, scalar.data(), 32);
  EVP_PKEY* peer = EVP_PKEY_new_raw_public_key(EVP_PKEY_X25519, nullptr, u.data(), 32);
  EVP_PKEY_CTX* context = EVP_PKEY_CTX_new(key, nullptr);
  Bytes secret(32);
  size_t size = secret.size();
  EXPECT_EQ(EVP_PKEY_derive_init(context), 1);
  EXPECT_EQ(EVP_PKEY_derive_set_peer(context, peer), 1);
  EXPECT_EQ(EVP_PKEY_derive(context, secret.data(), &size), 1);
  EVP_PKEY_CTX_free(context);
  EVP_PKEY_free(peer);
  EVP_PKEY_free(key);
  return secret;
}

TEST(X25519Test, AgreesWithOpenssl) {
  RandomInput random;
  for (int i = 0; i < 2000; ++i) {
    const Bytes scalar = random.Bytes(32);
    Bytes u = random.Bytes(32);
    if (i < 17) {  // from p + 2 to 2^255 - 1: numbers that have a smaller encoding too
      // The prime 2^255 - 19 has the low byte 0xed, so the low bytes 0xef to 0xff give the prime
      // plus 2 to plus 18, read as 2 to 18. The prime itself and the next number would mean 0 and
      // 1, which have low order and no valid secret. The top bit, also set here, is ignored by
      // X25519.
      u = Bytes(32, 0xff);
      u[0] = static_cast<uint8_t>(0xef + i);
    }
    ASSERT_EQ(Multiply(scalar, u), OpensslMultiply(scalar, u));

    Bytes publicValue(32);
    X25519PublicValue(publicValue.data(), scalar.data());
    ASSERT_EQ(publicValue, OpensslMultiply(scalar, kBase));
  }
}

// Whatever the private value, these lead to zero, so the peer would choose the secret.
TEST(X25519Test, ReportsPointsOfLowOrder) {
  for (const char* u : {"0000000000000000000000000000000000000000000000000000000000000000",
                        "0000000000000000000000000000000000000000000000000000000000000080",
                        "0100000000000000000000000000000000000000000000000000000000000000",
                        "e0eb7a7c3b41b8ae1656e3faf19fc46ada098deb9c32b1fd866205165f49b800",
                        "5f9c95bca3508c24b1d0b1559c83ef5b04445cc4581c8e86d8224eddd09f1157",
                        "ecffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f",
                        "edffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f",
                        "eeffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f"}) {
    // Filled with ones, so that the zeros expected below prove that the refused call wrote to the
    // buffer.
    Bytes out(32, 1);
    // A new generator in each round gives the same scalar for every point.
    EXPECT_FALSE(X25519ScalarMult(out.data(), RandomInput().Bytes(32).data(), FromHex(u).data()))
        << u;
    EXPECT_EQ(out, Bytes(32, 0)) << u;
  }
}

}  // namespace
