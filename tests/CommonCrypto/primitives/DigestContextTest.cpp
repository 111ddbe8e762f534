/*
 * Drives the digest context through its C-style calls: create, update any number of times, final,
 * free. MD4, MD5 and SHA-1 are compared with Crypto++, the UMAC tags with fixed values. Contexts
 * are reused on purpose, since a successful final must leave them ready for the next message,
 * while a refused one must keep what was taken in. Create and Final wrap the calls with ownership
 * and status checks.
 */
#include "CommonCrypto/primitives/DigestContext.h"

// Must come before the headers: Crypto++ stops the build at MD4 and MD5 without it, and keeps both
// in the namespace Weak.
#define CRYPTOPP_ENABLE_NAMESPACE_WEAK 1
#include <cryptopp/md4.h>
#include <cryptopp/md5.h>
#include <cryptopp/sha.h>
#include <gtest/gtest.h>

#include <memory>

#include "tests/CommonCrypto/Bytes.h"

namespace {

// The UMAC key takes 16 bytes and the nonce 8; the terminating zeros are not part of them.
const unsigned char* const kKey = reinterpret_cast<const unsigned char*>("abcdefghijklmnop");
const unsigned char* const kNonce = reinterpret_cast<const unsigned char*>("bcdefghi");

using Context = std::unique_ptr<DigestContext, decltype(&DigestContextFree)>;

// Takes ownership of whatever the call left in the pointer, which starts as null, even where a
// failure is expected.
Context Create(int type, const unsigned char* key, int expected = 0) {
  DigestContext* context = nullptr;
  EXPECT_EQ(DigestContextCreate(&context, type, key), expected) << type;
  return Context(context, DigestContextFree);
}

// The length goes in as the room available and comes back as the digest size, to which the buffer
// is cut. The nonce matters to the UMAC types; the plain digests pass null.
Bytes Final(const Context& context, const unsigned char* nonce = nullptr) {
  Bytes digest(64);
  size_t length = digest.size();
  EXPECT_EQ(DigestContextFinal(context.get(), digest.data(), &length, nonce), 0);
  digest.resize(length);
  return digest;
}

// One context serves all 1000 lengths, so a final that did not start it anew would spoil the next
// digest. For length 0 no update is made at all.
template <typename Other>
void CompareWith(int type) {
  RandomInput random;
  const Context context = Create(type, nullptr);
  for (size_t length = 0; length < 1000; ++length) {
    const Bytes text = random.Bytes(length);
    Bytes expected(Other::DIGESTSIZE);
    Other().CalculateDigest(expected.data(), text.data(), text.size());
    random.Divide(length, [&](size_t offset, size_t piece) {
      DigestContextUpdate(context.get(), text.data() + offset, piece);
    });
    ASSERT_EQ(Final(context), expected) << "type " << type << ", " << length << " bytes";
  }
}

}  // namespace

TEST(DigestContext, DigestsAgreeWithAnotherImplementation) {
  CompareWith<CryptoPP::Weak::MD4>(kDigestMd4);
  CompareWith<CryptoPP::Weak::MD5>(kDigestMd5);
  CompareWith<CryptoPP::SHA1>(kDigestSha1);
}

// The messages of RFC 4418, appendix A, and some at the edges of a chunk. The RFC gives the short
// tags and the first 12 bytes of the long ones; another implementation gave the rest.
TEST(DigestContext, UmacTags) {
  const struct {
    const char* unit;
    size_t count;
    const char *tag64, *tag128;
  } cases[] = {
      {"", 0, "6e155fad26900be1", "32fedb100c79ad58f07ff7643cc60465"},
      {"a", 3, "44b5cb542f220104", "185e4fe905cba7bd85e4c2dc3d117d8d"},
      {"a", 1024, "26bf2f5d60118bd9", "7a54abe04af82d60fb298c3cbd195bcb"},
      {"a", 1025, "786516a80a0c9fb0", "248e921520e53909caf14fd73937306c"},
      {"a", 1 << 15, "27f8ef643b0d118d", "7b136bd911e4b734286ef2be501f2c3c"},
      {"a", 1 << 20, "a4477e87e9f55853", "f8acfa3ac31cfeea047f7b115b03bef5"},
      {"abc", 1, "d4d7b9f6bd4fbfcf", "883c3d4b97a61976ffcf232308cba5a5"},
      {"abc", 500, "d4cf26ddefd5c01a", "8824a260c53c66a36c9260a62cb83aa1"},
      {"\xff", 2048, "06549b7070fe6475", "5abf1fcd5a17c2cce00ead76b76fa351"},
  };
  RandomInput random;
  const Context umac64 = Create(kDigestUmac64, kKey), umac128 = Create(kDigestUmac128, kKey);
  for (const auto& each : cases) {
    std::string text;
    for (size_t i = 0; i < each.count; ++i) text += each.unit;
    for (const Context* context : {&umac64, &umac128}) {
      const char* expected = context == &umac64 ? each.tag64 : each.tag128;
      // The message goes in whole first, then again in random pieces through the same context. The
      // second tag is right only if the first final cleared the message.
      DigestContextUpdate(context->get(), text.data(), text.size());
      EXPECT_EQ(Final(*context, kNonce), FromHex(expected)) << each.unit << " * " << each.count;
      random.Divide(text.size(), [&](size_t offset, size_t piece) {
        DigestContextUpdate(context->get(), text.data() + offset, piece);
      });
      EXPECT_EQ(Final(*context, kNonce), FromHex(expected)) << "in pieces, " << each.count;
    }
  }
}

// The pad of a UMAC-64 tag may come from the block that the previous nonce left behind.
TEST(DigestContext, UmacTagsDoNotDependOnEarlierNonces) {
  for (const int type : {kDigestUmac64, kDigestUmac128}) {
    const Context used = Create(type, kKey);
    // For 64-bit tags the nonces 0 and 1 use two halves of one pad block, and 2 and 3 those of the
    // next. Going up and back down tries both reusing a block and replacing it, in either
    // direction.
    for (const unsigned char last : {0, 1, 2, 3, 2, 1, 0}) {
      const unsigned char nonce[8] = {0, 0, 0, 0, 0, 0, 0, last};
      // The new context has no earlier nonce, so it gives the reference. The plus makes the nonce
      // byte print as a number.
      EXPECT_EQ(Final(used, nonce), Final(Create(type, kKey), nonce)) << type << " " << +last;
    }
  }
}

TEST(DigestContext, RefusedFinalKeepsTheMessage) {
  const Context context = Create(kDigestUmac64, kKey);
  DigestContextUpdate(context.get(), "aaa", 3);
  unsigned char tag[8];
  // One byte less than the 8 that this tag needs.
  size_t length = 7;
  EXPECT_EQ(DigestContextFinal(context.get(), tag, &length, kNonce), -1);
  length = 8;
  EXPECT_EQ(DigestContextFinal(context.get(), tag, &length, nullptr), -1);
  EXPECT_EQ(DigestContextFinal(context.get(), nullptr, &length, kNonce), -1);
  // This is the tag of "aaa" in the table above, so the three refusals neither consumed the
  // message nor added to it.
  EXPECT_EQ(Final(context, kNonce), FromHex("44b5cb542f220104"));

  DigestContextUpdate(context.get(), "dropped", 7);
  DigestContextReset(context.get());
  // The tag of the empty message: the reset removed the seven bytes.
  EXPECT_EQ(Final(context, kNonce), FromHex("6e155fad26900be1"));
}

TEST(DigestContext, WhatCouldNotBeCreatedTakesNothingAndGivesNoDigest) {
  EXPECT_EQ(DigestContextCreate(nullptr, kDigestMd5, nullptr), -1);
  // The first three values name no digest; the UMAC types are refused here because the key is
  // null. The plus turns the constants into ints, since the braced list needs a single type.
  for (const int type : {0, 6, -1, +kDigestUmac64, +kDigestUmac128}) {
    const Context context = Create(type, nullptr, -1);
    DigestContextReset(context.get());
    DigestContextUpdate(context.get(), "abc", 3);
    unsigned char tag[32];
    size_t length = sizeof tag;
    EXPECT_EQ(DigestContextFinal(context.get(), tag, &length, kNonce), -1) << type;
    // A refused final must leave the caller's length alone.
    EXPECT_EQ(length, sizeof tag);
  }
}
