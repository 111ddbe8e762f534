/*
 * Checks key derivation from a password and salt against fixed results, then the arguments it must
 * refuse. The expected text also sets how many bytes are asked for, so the cases cover short, long
 * and empty keys.
 */
#include "CommonCrypto/primitives/BcryptPbkdf.h"

#include <gtest/gtest.h>

#include <string>

#include "tests/CommonCrypto/Bytes.h"

using namespace std::string_literals;

TEST(BcryptPbkdf, DerivesTheKeysThatOtherImplementationsDerive) {
  const Bytes fileSalt = FromHex("e657a940dd8c843105d42803a8a6945e");
  const struct {
    // Strings that carry their length, since a password may hold a zero byte: "p\0w"s keeps three
    // characters where a plain pointer would end after one.
    std::string password, salt;
    unsigned rounds;
    std::string key;
  } cases[] = {
      // A key file that ssh-keygen protected: 32 bytes of AES key, 16 of initial counter.
      {"correct horse",
       {fileSalt.begin(), fileSalt.end()},
       4,
       "b57a16bed2d161e8476f125bf6e682cf8efbc1b629aecad3c25f1b871150e0df"
       "4348c7183d9faed06720ae92b13e6892"},
      {"password", "salt", 4, "5bbc74b59ca91f2ec64fa1bf91352b2dd3eaf925994e28acf772f46e658aa8c1"},
      {"password", "salt", 1, "7ae19c007be9d47cf4a422b3a3676a5489f3d56fec4723bfbdf6cf43df98f94f20"},
      {"p\0w"s, "s", 2,
       "8af523ae7a847a56ce2306f2c0e90f1f2b3b2d3700f59d8cdf61d7eaeb24ad26a92351eab8bbf584f2c7d8103e"
       "78c2e54b7879e09f6ac55fc3d56cb58d9f3301a4dada20df0276b33a0c9dd3c0e91ff32b09c34c98dd3fa4f796"
       "0404b387af1d73cf891e"},
      {std::string(200, 'x'), std::string(100, 'y'), 3, "dcce5fb8673dac"},
      {"password", "salt", 1, ""},
  };
  for (const auto& each : cases) {
    // Two hex digits make a byte, so 14 digits ask for 7 bytes. The empty key must succeed as
    // well.
    Bytes key(each.key.size() / 2);
    EXPECT_TRUE(BcryptPbkdf(each.password, each.salt, key.data(), key.size(), each.rounds));
    EXPECT_EQ(key, FromHex(each.key));
  }
}

TEST(BcryptPbkdf, RefusesWhatNoSoundFileHoldsAndLeavesTheKeyAlone) {
  // A marker value: it must still be there after the refusals.
  uint8_t key = 0x55;
  EXPECT_FALSE(BcryptPbkdf("", "salt", &key, 1, 1));
  EXPECT_FALSE(BcryptPbkdf("password", "", &key, 1, 1));
  EXPECT_FALSE(BcryptPbkdf("password", "salt", &key, 1, 0));
  // The salt limit is 2^20 bytes: one more is refused, and exactly that many is accepted below.
  EXPECT_FALSE(BcryptPbkdf("password", std::string((1 << 20) + 1, 's'), &key, 1, 1));
  EXPECT_EQ(key, 0x55);
  EXPECT_TRUE(BcryptPbkdf("password", std::string(1 << 20, 's'), &key, 1, 1));
}
