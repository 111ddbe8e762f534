/*
 * Exercises a packet that behaves as one row of bytes although it is stored in segments. Fields
 * are written with a framing, read back and compared with the exact bytes expected. Reading and
 * writing have separate positions, and a read that can't be completed must leave its position
 * where it was. Varying the room given to the constructor moves the places where data is split;
 * the last test checks random calls against a string and two indexes.
 */
#include "Library/VUtils/packets/VPacket.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "Library/VUtils/objects/VBasicBuffer.h"

using enum PacketFraming;

// Reads from a copy, so the packet's own positions stay put and bytes it has already read are
// included.
static std::string Content(const VPacket& packet) {
  VPacket copy;
  copy.WritePacket(packet, Raw);
  std::string bytes;
  EXPECT_TRUE(copy.ReadString(bytes, Raw, copy.GetLength()));
  return bytes;
}

static std::span<const uint8_t> BytesOf(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

struct FramingCase {
  PacketFraming framing;
  std::string_view wire;
};

// Lengths are given where the bytes hold a NUL, at which a plain literal would end. The lone \r
// inside the text must not be taken for the start of a CrLf terminator.
static constexpr FramingCase kFramings[] = {
    {Length32, {"\0\0\0\3a\rb", 7}}, {Length16, {"\0\3a\rb", 5}},  {Length8, "\3a\rb"},
    {NulTerminated, {"a\rb\0", 4}},  {CrLfTerminated, "a\rb\r\n"}, {Raw, "a\rb"},
};

TEST(VPacket, FieldsOfEveryFramingTravelWholeOrNotAtAll) {
  for (const auto& [framing, wire] : kFramings) {
    for (size_t room = 0; room <= 8; ++room) {
      SCOPED_TRACE(testing::Message() << static_cast<int>(framing) << " with room for " << room);
      VPacket packet(room);
      packet.WriteString("a\rb", framing);
      packet.WriteUInt8(7);
      EXPECT_EQ(Content(packet), std::string(wire) + '\7');

      std::string text;
      uint8_t next;
      ASSERT_TRUE(packet.ReadString(text, framing, 3));
      EXPECT_EQ(text, "a\rb");
      ASSERT_TRUE(packet.ReadUInt8(&next));
      EXPECT_EQ(next, 7);
      EXPECT_EQ(packet.GetRemaining(), 0u);

      // If the read limit cuts a field off, no part of it is taken.
      for (size_t length = 0; length < wire.size(); ++length) {
        packet.Rewind();
        // The limit counts from the read position, hence the rewind before it.
        packet.SetReadLimit(length);
        EXPECT_FALSE(packet.ReadString(text, framing, 3));
        EXPECT_FALSE(packet.SkipField(framing, 3));
        EXPECT_EQ(packet.GetRemaining(), length);
      }
    }
  }
}

TEST(VPacket, ClaimedLengthsAreNotBelieved) {
  // The prefix claims 4294967295 bytes while 3 follow. Each call has to fail without taking the
  // prefix, so 4 + 3 bytes remain at the end. The literal is split because \xFF would otherwise
  // swallow the hex digits "abc".
  VPacket packet(
      BytesOf("\xFF\xFF\xFF\xFF"
              "abc"));
  std::string text;
  VUnicodeString wide;
  VUnknownPointer<VPacket> field;
  const auto buffer = MakeObject<VBasicBuffer>(0);
  EXPECT_FALSE(packet.ReadString(text, Length32));
  EXPECT_FALSE(packet.ReadUTF8String(wide, Length32));
  EXPECT_FALSE(packet.ReadPacket(field, Length32));
  EXPECT_FALSE(packet.ReadToBuffer(buffer.Get(), Length32));
  EXPECT_FALSE(packet.Skip(SIZE_MAX));
  EXPECT_EQ(packet.GetRemaining(), 7u);

  // The field is complete, but its 3 bytes don't match an array of 2. The length byte is given
  // back too.
  VPacket longer(BytesOf("\3abc"));
  uint8_t two[2];
  EXPECT_FALSE(longer.ReadBytes(two, Length8));
  EXPECT_EQ(longer.GetRemaining(), 4u);
}

TEST(VPacket, IntegersFollowTheByteOrderAndTheReadLimit) {
  VPacket packet(3);
  packet.WriteUInt16(0x0102);
  packet.WriteInt32(-2);
  packet.SetLittleEndian();
  packet.WriteUInt64(0x0102030405060708);
  packet.WriteUInt32(1);
  // Big-endian 2 + 4 bytes, then little-endian 8 + 4, make 18; "\10" is octal for 8.
  EXPECT_EQ(Content(packet), std::string("\1\2\xFF\xFF\xFF\xFE\10\7\6\5\4\3\2\1\1\0\0\0", 18));

  uint16_t small;
  int32_t negative;
  uint64_t large;
  uint32_t one = 0;
  packet.SetBigEndian();
  ASSERT_TRUE(packet.ReadUInt16(&small) && packet.ReadInt32(&negative));
  packet.SetLittleEndian();
  ASSERT_TRUE(packet.ReadUInt64(&large));
  EXPECT_EQ(small, 0x0102);
  EXPECT_EQ(negative, -2);
  EXPECT_EQ(large, 0x0102030405060708u);

  // Of the last 4 bytes 3 may be read: the 32-bit read fails and leaves its output at 0, the
  // 16-bit one takes 2.
  packet.SetReadLimit(3);
  EXPECT_FALSE(packet.ReadUInt32(&one));
  EXPECT_EQ(one, 0u);
  EXPECT_TRUE(packet.ReadUInt16(&small));
  EXPECT_EQ(packet.GetRemaining(), 1u);
  // Peeking counts from the start of the packet. Offset 14 needs bytes 14 to 17, of which the
  // limit hides the last; offset 15 would need a 19th byte, which doesn't exist.
  EXPECT_FALSE(packet.PeekUInt32At(&one, 14));
  packet.SetReadLimit(VPacket::kNoLimit);
  EXPECT_TRUE(packet.PeekUInt32At(&one, 14));
  EXPECT_EQ(one, 1u);
  EXPECT_FALSE(packet.PeekUInt32At(&one, 15));
  EXPECT_EQ(packet.GetRemaining(), 2u);
}

TEST(VPacket, TextSurvivesSplitCharactersAndBadOnes) {
  // In UTF-8 this takes 1 + 2 + 3 + 4 + 1 = 11 bytes, 15 with the length, so rooms up to 14 all
  // fall short of the whole.
  constexpr std::wstring_view kText = L"a\u00E9\u20AC\U0001F600z";
  for (size_t room = 0; room <= 14; ++room) {
    VPacket packet(room);
    packet.WriteUTF8String(kText, Length32);
    VUnicodeString text;
    ASSERT_TRUE(packet.ReadUTF8String(text, Length32));
    EXPECT_EQ(text, VUnicodeString(kText)) << room;
  }

  // A surrogate without its partner is written as U+FFFD, 3 bytes, so with "a" and "b" around it
  // the length is 5. A complete pair becomes one character of 4 bytes.
  struct {
    std::wstring_view text;
    std::string_view field;
  } written[] = {
      {L"", std::string_view("\0", 1)},
      {L"a\xD83D"
       L"b",
       "\5a\xEF\xBF\xBD"
       "b"},  // half a pair
      {L"\xD83D", "\3\xEF\xBF\xBD"},
      {L"\xD83D\xDE00", "\4\xF0\x9F\x98\x80"},
  };
  for (const auto& [text, field] : written) {
    VPacket packet;
    packet.WriteUTF8String(text, Length8);
    EXPECT_EQ(Content(packet), field);
  }

  // Bytes that aren't valid UTF-8 are taken as Latin-1 one by one, while valid sequences in the
  // same field are still decoded: the first \xC3 becomes U+00C3, the later \xC3\xA9 becomes
  // U+00E9.
  struct {
    std::string_view field;
    const wchar_t* text;
  } read[] = {
      {"a\xE9lo", L"a\u00E9lo"},          // Latin-1
      {"ab\xE2\x82", L"ab\u00E2\u0082"},  // cut off by the end of the field
      {"\xC3(\xC3\xA9", L"\u00C3(\u00E9"},
  };
  for (const auto& [field, text] : read) {
    VPacket packet;
    packet.WriteString(field, Length8);
    // Together with \xE2\x82 this byte would make a euro sign. It lies beyond the field, so
    // decoding must not reach for it.
    packet.WriteString("\xAC", Raw);
    VUnicodeString out = L"before";
    ASSERT_TRUE(packet.ReadUTF8String(out, Length8));
    EXPECT_EQ(out, text);
    EXPECT_EQ(packet.GetRemaining(), 1u);
  }
}

TEST(VPacket, FindsPatternsAcrossSegmentsAndTheirBeginningAtTheEnd) {
  // A pattern that merely begins at the end counts as found, and the matched length tells how much
  // of it is there: "xyz\r" gives offset 3 and length 1. In the first text the \r at 1 is a false
  // start.
  struct {
    std::string_view text;
    size_t offset, matched;
  } cases[] = {
      {"x\r\r\ny", 2, 2}, {"xyz\r", 3, 1}, {"xyz", VPacket::npos, 0}, {"", VPacket::npos, 0}};
  for (const auto& [text, offset, matched] : cases) {
    VPacket packet(4);
    packet.WriteString(text, Raw);
    size_t at, length;
    EXPECT_EQ(packet.Find("\r\n", &at, &length), matched > 0);
    EXPECT_EQ(at, offset);
    EXPECT_EQ(length, matched);
  }
}

TEST(VPacket, SharedSegmentsKeepTheirBytes) {
  VPacket source(64);
  source.WriteString("head", Raw);
  source.WriteString("body", Length8);
  VPacket message;
  message.WriteUInt8(1);
  message.WritePacketSegments(source, Length8);
  message.WriteUInt8(2);
  // The source grows behind the bytes that `message` took from it; neither may overwrite what the
  // other wrote there.
  source.WriteString("more", Raw);
  // The length is 9: 4 for "head", then 1 + 4 for the field inside.
  EXPECT_EQ(Content(message), "\1\x09head\4body\2");
  EXPECT_EQ(Content(source), "head\4bodymore");

  // A field as a packet of its own: only its bytes are in it, and what it writes stays with it.
  VUnknownPointer<VPacket> field;
  ASSERT_TRUE(message.Skip(6) && message.ReadPacket(field, Length8));
  field->WriteUInt8('!');
  EXPECT_EQ(Content(*field), "body!");
  EXPECT_EQ(Content(message), "\1\x09head\4body\2");

  VPacket same(2);
  same.WriteString("body!", Raw);
  EXPECT_TRUE(same.EqualsRemaining(*field));
  same.WriteUInt8(0);
  EXPECT_FALSE(same.EqualsRemaining(*field));

  const auto buffer = MakeObject<VBasicBuffer>(100);
  buffer->AppendString("buffer");
  message.WriteBuffer(buffer.Get(), NulTerminated);
  // The terminator belongs to the packet and must not land in the caller's buffer.
  EXPECT_EQ(buffer->GetDataLength(), 6u);
}

// As a connection uses it: new data is written at the end, and buffers are detached once read.
TEST(VPacket, ServesAsAQueue) {
  VPacket queue(8);
  std::string received;
  for (int i = 0; i < 100; ++i) {
    queue.WriteString("0123456789", Raw);
    VUnknownPointer<IBuffer> segment;
    size_t offset, length;
    // Each successful call also moves the read position past the chunk, which is what ends the
    // loop.
    while (queue.GetReadChunk(segment, &offset, &length)) {
      received.append(static_cast<char*>(segment->GetData()) + offset, length);
    }
    if (i % 3 == 0) {
      while (queue.DetachFirstSegment()) continue;
    }
  }
  std::string expected;
  for (int i = 0; i < 100; ++i) expected += "0123456789";
  EXPECT_EQ(received, expected);

  queue.WriteUInt16(1);
  ASSERT_TRUE(queue.Skip(1));
  // One of the 2 bytes is still unread, so its segment has to stay.
  EXPECT_FALSE(queue.DetachFirstSegment());
}

// Compares random sequences of calls with a plain string.
TEST(VPacket, BehavesAsOneRowOfBytesHoweverItIsSplit) {
  // The seed is fixed, so a failure comes back at the same round and step.
  std::mt19937 random(1);
  const auto below = [&](size_t n) { return random() % n; };
  const auto someBytes = [&] {
    std::string bytes(below(30), '\0');
    for (char& byte : bytes) byte = "ab\r\n"[below(4)];
    return bytes;
  };

  for (int round = 0; round < 300; ++round) {
    VPacket packet(below(50));
    std::string bytes;
    size_t read = 0, write = 0;
    for (int step = 0; step < 60; ++step) {
      const std::string some = someBytes();
      const size_t left = bytes.size() - read;
      switch (const size_t action = below(12)) {
        case 0:
        case 1:
          packet.WriteString(some, Raw);
          // This overwrites from `write` and grows the string past its end: "abcd" with write 3
          // and "xy" becomes "abcxy". It needs write <= bytes.size(), or replace throws.
          bytes.replace(write, some.size(), some);
          write += some.size();
          break;
        case 2:
          packet.SeekWriteEnd();
          write = bytes.size();
          break;
        case 3:
        case 4: {
          const auto buffer = MakeObject<VBasicBuffer>(some.size() + below(5));
          buffer->Append(some.data(), some.size());
          if (action == 3) {
            packet.WriteBuffer(buffer.Get(), Raw);
            bytes.replace(write, some.size(), some);
            write += some.size();
          } else {
            packet.AppendSegment(buffer.Get());
            // An appended segment goes to the end wherever the write position is; the position
            // moves along only if it was at the end, which must be checked before `bytes` grows.
            if (write == bytes.size()) write += some.size();
            bytes += some;
          }
          break;
        }
        case 5: {
          // With fewer than 4 bytes the value has no place, and with 3 the range below would be a
          // division by zero.
          if (bytes.size() < 4) break;
          const size_t at = below(bytes.size() - 3);
          packet.WriteUInt32At(0x61626364, at);
          bytes.replace(at, 4, "abcd");
          break;
        }
        case 6: {
          // Distances run from -25 to 14. A move before the start is refused and changes nothing;
          // one past the end fills the gap with zero bytes.
          const ptrdiff_t distance = static_cast<ptrdiff_t>(below(40)) - 25;
          const ptrdiff_t target = static_cast<ptrdiff_t>(write) + distance;
          ASSERT_EQ(packet.MoveWritePosition(distance), target >= 0);
          if (target < 0) break;
          write = static_cast<size_t>(target);
          if (write > bytes.size()) bytes.resize(write);
          break;
        }
        case 7:
          if (below(4)) break;
          packet.TruncateAtWritePosition();
          bytes.resize(write);
          // Cutting off bytes that were already read pulls the read position back to the new end.
          read = std::min(read, write);
          break;
        case 8: {
          std::string out;
          ASSERT_EQ(packet.ReadString(out, Raw, some.size()), some.size() <= left);
          if (some.size() > left) break;
          ASSERT_EQ(out, bytes.substr(read, some.size()));
          read += some.size();
          break;
        }
        case 9:
          ASSERT_EQ(packet.UnreadBytes(some.size()), some.size() <= read);
          if (some.size() <= read) read -= some.size();
          break;
        case 10: {
          size_t at, matched;
          packet.Find("\r\na", &at, &matched);
          // Without a whole match, the longest beginning of the pattern at the end is expected,
          // provided it is still unread: "ab\r\n" read from 0 gives 2. Find counts from the read
          // position, so `read` is subtracted below.
          size_t expected = bytes.find("\r\na", read);
          if (expected == bytes.npos && left > 1 && bytes.ends_with("\r\n")) {
            expected = bytes.size() - 2;
          } else if (expected == bytes.npos && left > 0 && bytes.ends_with("\r")) {
            expected = bytes.size() - 1;
          }
          ASSERT_EQ(at, expected == bytes.npos ? VPacket::npos : expected - read);
          break;
        }
        case 11:
          if (below(4)) break;
          packet.SetWritePositionToRead();
          write = read;
          break;
      }
      ASSERT_EQ(Content(packet), bytes) << "round " << round << " step " << step;
      ASSERT_EQ(packet.GetRemaining(), bytes.size() - read);
      ASSERT_EQ(packet.GetWritePosition(), write);
    }
  }
}
