/*
 * Tests the reading of SSH packets by feeding the reader what a writer with the same keys
 * produced, whole, cut into bytes or changed. A PacketDirection joins the two, and both advance
 * together: each packet moves the sequence number, the cipher and the compression on, so packets
 * must be read in the order they were written. Other tests build headers by hand, and the last
 * ones check when and how bad packets are refused.
 */
#include "ssh/transport/PacketReader.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "CommonCrypto/primitives/ByteOrder.h"
#include "ssh/packet/SSHPacket.h"
#include "ssh/transport/PacketWriter.h"

namespace SSH2 {
namespace {

using Result = PacketReader::Result;
using Bytes = std::vector<uint8_t>;

struct Algorithms {
  const char* cipher;
  // Stays null for ciphers that authenticate the packet themselves.
  const char* mac = nullptr;
  const char* compression = "none";
};

// Both sides of one direction, whose keys are well known.
class PacketDirection {
 public:
  explicit PacketDirection(const Algorithms& algorithms) {
    writer.SetKeys(MakeKeys(algorithms, &Cipher::SetEncryptionKey));
    reader.SetKeys(MakeKeys(algorithms, &Cipher::SetDecryptionKey));
    // There is no compressor for "none", and the reader then gets no decompressor either.
    if (auto compressor = CreateCompressor(algorithms.compression)) {
      compressor->Initialize(9);
      writer.SetCompressor(std::move(compressor));
      auto decompressor = CreateDecompressor(algorithms.compression);
      decompressor->Initialize();
      reader.SetDecompressor(std::move(decompressor));
    }
  }

  Bytes Write(const Bytes& payload) {
    SSHPacket packet;
    packet.PutBytes(payload);
    Bytes wire(writer.Prepare(packet, payload.size()));
    EXPECT_TRUE(writer.Write(packet, wire.data()));
    return wire;
  }
  Result Read(Bytes wire) {
    const Result result = reader.Read(wire);
    if (result == Result::Packet)
      payload.assign(reader.GetPayload().begin(), reader.GetPayload().end());
    return result;
  }

  PacketWriter writer;
  PacketReader reader;
  Bytes payload;  // of the last packet that was read

 private:
  static PacketKeys MakeKeys(const Algorithms& algorithms,
                             void (Cipher::*setKey)(const uint8_t*, const uint8_t*)) {
    static constexpr uint8_t kIv[64] = {1, 2, 3}, kKey[64] = {4, 5, 6};
    PacketKeys keys = {CreateCipher(algorithms.cipher), nullptr};
    (*keys.cipher.*setKey)(kIv, kKey);
    if (algorithms.mac) {
      keys.mac = CreateMac(algorithms.mac);
      keys.mac->SetKey(kKey, keys.mac->GetKeyLength());
    }
    return keys;
  }
};

// Covers the ways a packet can be protected: not at all, with a MAC over the plain text, with one
// over the encrypted text (etm), and by the cipher alone. Some also compress.
constexpr Algorithms kAlgorithms[] = {
    {"none", "none"},
    {"aes128-cbc", "hmac-sha1"},
    {"3des-cbc", "hmac-md5-96"},
    {"aes256-ctr", "umac-64@openssh.com"},
    {"aes256-cbc", "hmac-sha2-512-etm@openssh.com"},
    {"aes128-ctr", "umac-128-etm@openssh.com", "zlib"},
    {"aes256-gcm@openssh.com"},
    {"chacha20-poly1305@openssh.com", nullptr, "zlib"},
};

TEST(PacketReaderTest, ReadsWhatWasWrittenHoweverItIsCut) {
  for (const Algorithms& algorithms : kAlgorithms) {
    SCOPED_TRACE(algorithms.cipher);
    PacketDirection direction(algorithms);
    // These sizes pass through all remainders of the 8 and 16 byte blocks, so each possible
    // padding occurs.
    for (size_t size = 1; size < 60; ++size) {
      const Bytes payload(size, static_cast<uint8_t>(size));
      const Bytes wire = direction.Write(payload);
      Bytes received;
      for (const uint8_t byte : wire) {
        received.push_back(byte);
        const Result result = direction.reader.Read(received);
        // A packet must be reported with its last byte, neither earlier nor later.
        ASSERT_EQ(result, received.size() == wire.size() ? Result::Packet : Result::Incomplete);
      }
      EXPECT_TRUE(std::ranges::equal(direction.reader.GetPayload(), payload));
      EXPECT_EQ(direction.reader.GetConsumed(), wire.size());
      // The count starts at 0 and goes on across the packets of one direction: the payload of size
      // 1 has the number 0.
      EXPECT_EQ(direction.reader.GetSequence(), size - 1);
    }
  }
}

// A payload that doesn't shrink grows when it's compressed.
TEST(PacketReaderTest, ReadsLargePacketsOfAnyContent) {
  SSHPacket random;
  ASSERT_TRUE(random.PutRandomBytes(200'000));
  const Bytes payload(random.GetView().begin(), random.GetView().end());
  for (const Algorithms& algorithms : kAlgorithms) {
    SCOPED_TRACE(algorithms.cipher);
    PacketDirection direction(algorithms);
    EXPECT_EQ(direction.Read(direction.Write(payload)), Result::Packet);
    EXPECT_TRUE(direction.payload == payload);
  }
}

TEST(PacketReaderTest, FindsEveryChangedByte) {
  for (const Algorithms& algorithms : kAlgorithms) {
    if (std::string_view(algorithms.cipher) == "none") continue;
    SCOPED_TRACE(algorithms.cipher);
    const size_t size = PacketDirection(algorithms).Write({1, 2, 3}).size();
    for (size_t i = 0; i < size; ++i) {
      // A new pair for each byte, because a refused packet leaves the reader out of step with the
      // writer.
      PacketDirection direction(algorithms);
      Bytes wire = direction.Write({1, 2, 3});
      wire[i] ^= 0x10;
      // The kind of failure depends on the byte: a changed length may just leave the reader
      // waiting for more.
      EXPECT_NE(direction.Read(wire), Result::Packet) << i;
    }
  }
}

TEST(PacketReaderTest, RefusesLengthsThatCannotBe) {
  // No valid length is above this. With the length field's own 4 bytes, each is a multiple of 8.
  constexpr uint32_t kLongest = 8 * (kStandardPacketSize - 4);
  constexpr struct {
    uint32_t length;
    uint8_t padding;
    Result result;
  } kHeaders[] = {
      {kLongest - 4, 4, Result::Incomplete},  {kLongest + 4, 4, Result::InvalidLength},
      {0xFFFFFFFC, 4, Result::InvalidLength}, {0, 4, Result::InvalidLength},
      {12, 3, Result::InvalidLength},         {12, 12, Result::InvalidLength},
      {12, 11, Result::Incomplete},           {13, 4, Result::InvalidLength},
  };
  for (const auto& header : kHeaders) {
    Bytes wire(8);
    StoreBig(wire.data(), header.length);
    wire[4] = header.padding;
    EXPECT_EQ(PacketReader().Read(wire), header.result) << header.length << ' ' << +header.padding;
  }
}

// The moment or the kind of the answer would tell what a changed block deciphers to.
TEST(PacketReaderTest, CbcWithoutEncryptThenMacHidesWhatFailed) {
  // The point up to which the reader goes on taking bytes after a failure: the length field, the
  // longest packet that leaves room for the tag, and the 20 bytes of the SHA-1 tag.
  constexpr size_t kTag = 20, kLongest = 4 + 8 * (kStandardPacketSize - 4 - kTag) + kTag;
  for (const size_t changed : {0, 40}) {  // the length, the payload
    PacketDirection direction({"aes128-cbc", "hmac-sha1"});
    Bytes wire = direction.Write(Bytes(100));
    wire[changed] ^= 0x80;
    size_t total = 0;
    for (Result result = Result::Incomplete; result == Result::Incomplete;) {
      result = direction.reader.Read(wire);
      const size_t consumed = direction.reader.GetConsumed();
      total += consumed;
      EXPECT_EQ(consumed, wire.size());
      // From here on one byte at a time, so that the failure is seen to come exactly at the limit,
      // with the same result for both changes.
      wire.assign(1, 0);
      EXPECT_EQ(result, total < kLongest ? Result::Incomplete : Result::InvalidTag);
    }
  }
  PacketDirection direction({"aes128-cbc", "hmac-sha1-etm@openssh.com"});
  Bytes wire = direction.Write(Bytes(100));
  wire[40] ^= 0x80;
  // With encrypt-then-MAC the tag is checked before anything is deciphered, so the failure tells
  // nothing and may come at once.
  EXPECT_EQ(direction.Read(wire), Result::InvalidTag);
}

TEST(PacketReaderTest, CompressionBombsEndEarly) {
  PacketDirection direction({"aes128-ctr", "hmac-sha2-256", "zlib"});
  // A payload of just the longest size still passes. Ten million zeros also shrink to a small
  // packet, so the limit has to be applied to what comes out of the decompressor.
  EXPECT_EQ(direction.Read(direction.Write(Bytes(8 * (kStandardPacketSize - 4)))), Result::Packet);
  EXPECT_EQ(direction.Read(direction.Write(Bytes(10'000'000))), Result::InvalidCompression);
}

}  // namespace
}  // namespace SSH2
