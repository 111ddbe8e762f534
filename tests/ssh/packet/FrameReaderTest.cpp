/*
 * Sends the same streams through FrameReader in pieces of several sizes and expects the same
 * records each time. Read plays the connection: it hands over a piece and calls Next until more is
 * needed, since one piece may complete several records. Next takes what it uses off the piece, so
 * nothing may be left of it by then.
 */
#include "ssh/packet/FrameReader.h"

#include <gtest/gtest.h>

#include <string>

using namespace SSH2;

static constexpr uint32_t kLimit = 1000;

// The records of a stream that arrives in pieces of `size` bytes, joined by "|".
static std::string Read(const SSHPacket& stream, size_t size, FrameReader::Start start) {
  FrameReader reader(kLimit, start);
  std::string records;
  for (SSHPacket::Bytes rest = stream.GetView(); !rest.empty();) {
    SSHPacket::Bytes piece = rest.first(std::min(size, rest.size()));
    rest = rest.subspan(piece.size());
    for (;;) {
      SSHPacket::Bytes record;
      const auto result = reader.Next(piece, record);
      if (result == FrameReader::Result::TooLong) return records + "too long";
      if (result == FrameReader::Result::NeedsMore) break;
      records.append(record.begin(), record.end()) += '|';
    }
    EXPECT_TRUE(piece.empty());
  }
  return records;
}

TEST(FrameReader, CutsAStreamHoweverItArrives) {
  using enum FrameReader::Start;
  const std::string full(kLimit, 'x');
  SSHPacket records;
  for (const std::string& text : {std::string("hello"), std::string(), full})
    records.PutString(text);
  const std::string expected = "hello||" + full + "|";

  SSHPacket afterText;
  afterText.PutBytes("Welcome!\n", 9);
  afterText.PutBytes(records.GetView());
  SSHPacket textLater(records);
  textLater.PutBytes("text!", 5);
  // The length alone, 1001 against a limit of 1000, must be enough to refuse the record, as no
  // data follows.
  SSHPacket longRecord;
  longRecord.PutUInt32(kLimit + 1);

  for (const size_t size : {1, 3, 4, 9, 500, 100'000}) {
    EXPECT_EQ(Read(records, size, AtRecord), expected);
    EXPECT_EQ(Read(afterText, size, AfterText), expected);
    // Without AfterText, "Welc" is read as the length 0x57656c63. The same happens to "text"
    // below, because text is passed over just before the first record.
    EXPECT_EQ(Read(afterText, size, AtRecord), "too long");
    EXPECT_EQ(Read(textLater, size, AfterText), expected + "too long");
    EXPECT_EQ(Read(longRecord, size, AtRecord), "too long");
  }
}
