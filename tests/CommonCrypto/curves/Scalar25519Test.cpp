/*
 * Checks the arithmetic on scalars modulo the group order L against OpenSSL's big numbers. Scalars
 * supplies 20 values, and the test takes them singly, in 400 pairs and in 8000 triples. FromBytes
 * and ModuloOrder carry each input into a big number and its remainder back into bytes.
 */
#include "CommonCrypto/curves/Scalar25519.h"

#include <gtest/gtest.h>
#include <openssl/bn.h>

#include <memory>

#include "tests/CommonCrypto/Bytes.h"

namespace {

using Number = std::unique_ptr<BIGNUM, decltype(&BN_free)>;

Number FromBytes(const Bytes& bytes) {
  return {BN_lebin2bn(bytes.data(), static_cast<int>(bytes.size()), nullptr), BN_free};
}

// Pads the remainder with zeros to 32 bytes, lowest first, to match the fixed-size results: 5
// becomes 05 and 31 zero bytes. The order and the context are made once, on the first call.
Bytes ModuloOrder(const Number& number) {
  static const Number order =
      FromBytes(FromHex("edd3f55c1a631258d69cf7a2def9de1400000000000000000000000000000010"));
  static const std::unique_ptr<BN_CTX, decltype(&BN_CTX_free)> context(BN_CTX_new(), BN_CTX_free);
  const Number rest(BN_new(), BN_free);
  BN_mod(rest.get(), number.get(), order.get(), context.get());
  Bytes bytes(32);
  BN_bn2lebinpad(rest.get(), bytes.data(), 32);
  return bytes;
}

// Values where a carry or the last subtraction could be missed, and random ones.
std::vector<Bytes> Scalars() {
  std::vector<Bytes> scalars = {
      Bytes(32, 0), Bytes(32, 0xff),
      FromHex("ecd3f55c1a631258d69cf7a2def9de1400000000000000000000000000000010"),   // L - 1
      FromHex("edd3f55c1a631258d69cf7a2def9de1400000000000000000000000000000010"),   // L
      FromHex("d9a7ebb934c624b0ac39ef45bdf3bd2900000000000000000000000000000020")};  // 2L - 1
  RandomInput random;
  for (int i = 0; i < 15; ++i) scalars.push_back(random.Bytes(32));
  return scalars;
}

TEST(Scalar25519Test, AgreesWithBigNumbers) {
  const std::vector<Bytes> scalars = Scalars();
  for (const Bytes& a : scalars) {
    // A value is reduced exactly when the remainder equals it: L - 1 stays as it is, L turns into
    // 0.
    EXPECT_EQ(ScIsReduced(a.data()), ModuloOrder(FromBytes(a)) == a);
    for (const Bytes& b : scalars) {
      // Appending puts b in the high half, so the 64 bytes stand for a + 2^256 * b.
      Bytes joined = a;
      joined.insert(joined.end(), b.begin(), b.end());
      const Bytes expectedRest = ModuloOrder(FromBytes(joined));
      ScReduce(joined.data());
      // The reduction works in place and leaves its result in the first 32 bytes.
      joined.resize(32);
      ASSERT_EQ(joined, expectedRest);

      for (const Bytes& c : scalars) {
        const Number number = FromBytes(a);
        BN_CTX* context = BN_CTX_new();
        BN_mul(number.get(), number.get(), FromBytes(b).get(), context);
        BN_add(number.get(), number.get(), FromBytes(c).get());
        BN_CTX_free(context);
        Bytes sum(32);
        ScMulAdd(sum.data(), a.data(), b.data(), c.data());
        ASSERT_EQ(sum, ModuloOrder(number));
      }
    }
  }
}

}  // namespace
