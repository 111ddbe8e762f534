#include "ssh/algorithms/Compression.h"

#include <gtest/gtest.h>

#include <random>

using namespace SSH2;

using Bytes = std::vector<uint8_t>;

static constexpr size_t kLimit = 100'000;

struct Streams {
  explicit Streams(const char* name)
      : compressor(CreateCompressor(name)), decompressor(CreateDecompressor(name)) {
    EXPECT_TRUE(compressor->Initialize(6) && decompressor->Initialize());
  }
  std::unique_ptr<Compressor> compressor;
  std::unique_ptr<Decompressor> decompressor;
};

// Each payload arrives whole with its packet, whether it shrinks or not, also after the streams
// began anew.
TEST(Compression, GivesBackEveryPayload) {
  Streams streams("zlib");
  std::mt19937 random(1);
  for (int i = 0; i < 200; ++i) {
    if (i == 100) {
      ASSERT_TRUE(streams.compressor->Initialize(9) && streams.decompressor->Initialize());
    }
    Bytes payload(random() % (i % 10 ? 300 : 35'000) + 1);
    const bool isNoise = i % 3 == 0;
    for (uint8_t& byte : payload) byte = isNoise ? random() : random() % 2;
    Bytes packed, out = {1, 2, 3};
    ASSERT_TRUE(streams.compressor->Compress(payload, packed));
    ASSERT_TRUE(streams.decompressor->Inflate(packed, kLimit, out));
    ASSERT_EQ(Bytes(out.begin() + 3, out.end()), payload) << i;
  }
}

TEST(Compression, StopsABombAtTheLimit) {
  for (const size_t excess : {0, 1, 5'000'000}) {
    Streams streams("zlib");
    Bytes packed, out;
    ASSERT_TRUE(streams.compressor->Compress(Bytes(kLimit + excess), packed));
    EXPECT_EQ(streams.decompressor->Inflate(packed, kLimit, out), excess == 0);
    EXPECT_LE(out.capacity(), 4 * kLimit);
  }
}

TEST(Compression, RefusesABrokenStream) {
  Streams streams("zlib");
  Bytes out;
  EXPECT_FALSE(streams.decompressor->Inflate(Bytes(100, 0xFF), kLimit, out));
}

TEST(Compression, WaitsForTheLoginWhereItsNameSaysSo) {
  EXPECT_FALSE(CreateCompressor("none"));
  EXPECT_FALSE(CreateDecompressor("ZLIB"));
  EXPECT_FALSE(CreateCompressor("zlib")->IsDelayed());
  Streams streams("zlib@openssh.com");
  EXPECT_TRUE(streams.compressor->IsDelayed() && streams.decompressor->IsDelayed());
  streams.compressor->Activate();
  streams.decompressor->Activate();
  ASSERT_TRUE(streams.compressor->Initialize(6) && streams.decompressor->Initialize());
  EXPECT_FALSE(streams.compressor->IsDelayed() || streams.decompressor->IsDelayed());
}
