/*
 * Compares the encoding of SSHPacket with known bytes, then checks reading, text from the peer,
 * secrecy and the notice to a sender. Writing appends to a packet, while reading moves a position
 * through it. A read that finds too little throws SSHPacketError, or returns false within an
 * SSHPacketNoThrowScope, and in both cases leaves the position where it was.
 */
#include "ssh/packet/SSHPacket.h"

#include <cryptopp/integer.h>
#include <gtest/gtest.h>

#include "Library/VUtils/text/Hex.h"
#include "ssh/packet/LittleEndianFields.h"

using namespace SSH2;

static VUnicodeString Hex(SSHPacket::Bytes bytes) {
  return VBytesToHex(bytes.data(), bytes.size(), hex_flags::kNoColons);
}

// Two digits make a byte, so PutRoom appends exactly the room that VHexToBytes fills.
static SSHPacket FromHex(std::wstring_view digits) {
  SSHPacket packet;
  EXPECT_TRUE(VHexToBytes(digits, packet.PutRoom(digits.size() / 2)));
  return packet;
}

// Software that expects the locale's text.
struct OldPeer : IRemoteCapabilities {
  uint32_t GetCapabilities() const override { return kDefault & ~CapabilityWord(Capability::Utf8); }
};

TEST(SSHPacket, EncodesTheTypesOfTheProtocol) {
  static constexpr uint8_t kHighBit[] = {0, 0, 0x80};
  static constexpr uint8_t kZeros[] = {0, 0};
  const OldPeer oldPeer;
  // Integers take the fewest bytes that keep them positive: {0, 0, 0x80} loses its zeros but gets
  // one back, since a set high bit would mean a negative number, and zero has no bytes at all.
  // Half a surrogate pair empties the whole text, not just its own place. The lambdas capture
  // nothing, so that they convert to plain function pointers, and therefore receive the peer as an
  // argument.
  const struct {
    const wchar_t* expected;
    void (*put)(SSHPacket& packet, const OldPeer& oldPeer);
  } cases[] = {
      {L"1234", [](SSHPacket& p, auto&) { p.PutUInt16(0x1234); }},
      {L"3412", [](SSHPacket& p, auto&) { PutLittleUInt16(p, 0x1234); }},
      {L"12345678", [](SSHPacket& p, auto&) { p.PutUInt32(0x12345678); }},
      {L"123456789abcdef0", [](SSHPacket& p, auto&) { p.PutUInt64(0x123456789ABCDEF0); }},
      {L"000000026869", [](SSHPacket& p, auto&) { p.PutString("hi"); }},
      {L"00000002c3a9", [](SSHPacket& p, auto&) { p.PutUTF8String(L"é"); }},
      {L"00000002c3a9", [](SSHPacket& p, auto& peer) { p.PutUTF8String(L"é", &peer); }},
      {L"00000000", [](SSHPacket& p, auto&) { p.PutUTF8String(L"lone half \xD800"); }},
      {L"000000020080", [](SSHPacket& p, auto&) { p.PutMPIntBytes(kHighBit); }},
      {L"00000000", [](SSHPacket& p, auto&) { p.PutMPIntBytes(kZeros); }},
      {L"00000000", [](SSHPacket& p, auto&) { p.PutMPInt(0L); }},
      {L"000000017f", [](SSHPacket& p, auto&) { p.PutMPInt(0x7FL); }},
      {L"000000020080", [](SSHPacket& p, auto&) { p.PutMPInt(0x80L); }},
      {L"000000020100", [](SSHPacket& p, auto&) { p.PutMPInt(0x100L); }},
  };
  for (const auto& [expected, put] : cases) {
    SSHPacket packet;
    put(packet, oldPeer);
    EXPECT_EQ(Hex(packet.GetView()), expected);
  }
}

TEST(SSHPacket, ReadsBackWhatItWrote) {
  const CryptoPP::Integer number("123456789012345678901234567890");
  SSHPacket packet;
  packet.PutBoolean(true);
  packet.PutUInt64(77);
  packet.PutMPInt(number);
  packet.PutMPInt(CryptoPP::Integer::Zero());
  SSHPacket inner;
  inner.PutString(std::string(100'000, 'x'));
  packet.PutPacket(inner);

  bool boolean;
  uint64_t longNumber;
  // `zero` starts as 1, so the test fails if reading an empty integer leaves it untouched.
  CryptoPP::Integer integer, zero(1L);
  SSHPacket outer(packet), sub;
  VString text;
  EXPECT_TRUE(outer.GetBoolean(&boolean) && boolean);
  EXPECT_TRUE(outer.GetUInt64(&longNumber) && longNumber == 77);
  EXPECT_TRUE(outer.GetMPInt(&integer) && integer == number);
  EXPECT_TRUE(outer.GetMPInt(&zero) && zero.IsZero());
  EXPECT_TRUE(outer.GetSubPacket(sub) && sub.GetString(text) && text.length() == 100'000);
  EXPECT_EQ(outer.GetRemaining(), 0u);
  // A packet taken out of another is there for reading, so an attempt to write to it throws.
  EXPECT_THROW(sub.PutByte(1), SSHPacketError);
}

// Turns a getter into a plain function, so that getters with different types of result fit in one
// table. ReadText does the same for those that take a reference instead of a pointer.
template <class Value, auto kGet>
static bool ReadValue(SSHPacket& packet) {
  Value value;
  return (packet.*kGet)(&value);
}

template <auto kGet>
static bool ReadText(SSHPacket& packet) {
  VString text;
  return (packet.*kGet)(text);
}

TEST(SSHPacket, ReadsTheLowByteFirstWhenAskedTo) {
  SSHPacket packet;
  packet.PutUInt16(0x1234);
  uint16_t value;
  EXPECT_TRUE(GetLittleUInt16(packet, &value));
  EXPECT_EQ(value, 0x3412);
}

// Lengths that lie, and packets that end too early.
TEST(SSHPacket, RefusesWhatIsNotThere) {
  // Some of these lengths are chosen to overflow: 0xfffffffc plus the 4 bytes of the length itself
  // is 0 in 32 bits, so a check of that sum would let it pass. SIZE_MAX does the same to a
  // position.
  const struct {
    const wchar_t* bytes;
    bool (*read)(SSHPacket& packet);
  } cases[] = {
      {L"", ReadValue<uint8_t, &SSHPacket::GetByte>},
      {L"000102", ReadValue<uint32_t, &SSHPacket::GetUInt32>},
      {L"00010203040506", ReadValue<uint64_t, &SSHPacket::GetUInt64>},
      {L"00000004616263", ReadText<&SSHPacket::GetString>},
      {L"ffffffff616263", ReadText<&SSHPacket::GetString>},
      {L"7fffffff616263", ReadText<&SSHPacket::GetString>},
      {L"0004616263", ReadText<&SSHPacket::GetString16>},
      {L"80000000", ReadValue<SSHPacket::Bytes, &SSHPacket::GetStringInPlace>},
      {L"fffffffc", ReadValue<CryptoPP::Integer, &SSHPacket::GetMPInt>},
      {L"0000", [](SSHPacket& packet) { return packet.Skip(SIZE_MAX); }},
  };
  for (const auto& [bytes, read] : cases) {
    SSHPacket packet = FromHex(bytes);
    EXPECT_THROW(read(packet), SSHPacketError) << VString(bytes);
    // The position has to be back at the start, or the second read below would see other bytes
    // than the first.
    EXPECT_EQ(packet.GetReadPosition(), 0u);
    const SSHPacketNoThrowScope noThrow(packet);
    EXPECT_FALSE(read(packet)) << VString(bytes);
    EXPECT_EQ(packet.GetReadPosition(), 0u);
  }
}

TEST(SSHPacket, TextFromThePeerCannotControlATerminal) {
  SSHPacket packet;
  // The bell, the escape and U+009B, which acts as an escape sequence's start in a single
  // character, each become a space. Line breaks and tabs are kept.
  packet.PutString("a\ab\r\n\t\x1b[2J\xC2\x9B");
  packet.PutString("caf\xC3\xA9 \xFF rest");
  packet.PutByte(9);

  VUnicodeString text;
  EXPECT_TRUE(packet.GetUTF8String(text, true));
  EXPECT_EQ(text, L"a b\r\n\t [2J ");
  EXPECT_FALSE(packet.GetUTF8String(text, true));  // `text` ends before the byte that isn't UTF-8
  EXPECT_EQ(text, L"caf\u00E9 ");
  // Unlike a packet that is too short, text that isn't UTF-8 is still passed over as a whole, so
  // the byte put after it comes next.
  EXPECT_EQ(packet.GetRemaining(), 1u);
}

TEST(SSHPacket, SensitiveTextStaysSecure) {
  SSHPacket packet(0, /*sensitive=*/true);
  packet.PutString("secret");
  packet.PutString("secret");
  VString bytes;
  VUnicodeString text;
  // The copy must take over the mark, and the strings read from it must have it too, or the secret
  // would end up in ordinary memory.
  SSHPacket copy(packet);
  EXPECT_TRUE(copy.GetString(bytes) && copy.GetUTF8String(text, false));
  EXPECT_TRUE(bytes.IsSecure() && text.IsSecure());
}

struct Sender : VUnknown<IPacketSender> {
  void OnPacketSent(SSHPacket* packet, uint64_t cookie) override {
    EXPECT_EQ(packet->GetMessageNumber(), 94);
    // Adding up shows repeated calls as well: with the cookie 5, a second notice would make 10.
    cookies += cookie;
  }
  uint64_t cookies = 0;
};

TEST(SSHPacket, TellsItsSenderThatItHasGone) {
  const auto sender = MakeObject<Sender>();
  const SSHPacketPointer packet = SSHPacket::Message(94);
  // No sender is set yet, so this must pass without telling anyone.
  packet->Send();
  packet->SetSender(sender.Get(), 5);
  packet->Send();
  SSHPacket(*packet).Send();  // a copy has no sender
  EXPECT_EQ(sender->cookies, 5u);
}
