/*
 * Checks that the dump of a packet covers up passwords, cookies and hidden channel data but leaves
 * the rest legible. The helpers build messages around a secret made of one letter, and the tests
 * search the dump for that letter's hex code. FormatPayload is tried directly on cut packets,
 * while Trace writes through Lines, which gathers the output and sets the level of detail.
 */
#include "ssh/packet/PacketTrace.h"

#include <gtest/gtest.h>

#include "ssh/packet/SSHPacket.h"

using namespace SSH2;

struct Lines : IDebugOutput {
  int GetDebugLevel() const override { return 4; }
  void Output(int, const VUnicodeString& text) override { lines += text; }
  VUnicodeString lines;
};

// Secrets are made of "Z" alone, so that any of their bytes shows in the dump.
static const char kSecret[] = "ZZZZZZZZZZZZZZZZZZZZZZZZ";
// "Z" is 5a in hex and "X", which takes its place, is 58. The searches thus look at the hex
// column.
static constexpr wchar_t kSecretByte[] = L"5a ";
static constexpr wchar_t kHidden[] = L"58 58 58 58";

// A request to change the password carries the old one and the new one, and both have to be
// hidden. With another method the same field is no secret.
static SSHPacketPointer Login(const char* method, bool changes) {
  auto packet = SSHPacket::Message(50, true);
  packet->PutString("mary");
  packet->PutString("ssh-connection");
  packet->PutString(method);
  packet->PutBoolean(changes);
  packet->PutString(kSecret);
  if (changes) packet->PutString(kSecret);
  return packet;
}

static SSHPacketPointer DisplayRequest() {
  auto packet = SSHPacket::Message(98);
  packet->PutUInt32(7);
  packet->PutString("x11-req");
  packet->PutBoolean(true);
  packet->PutBoolean(false);
  packet->PutString("MIT-MAGIC-COOKIE-1");
  packet->PutString(kSecret);
  packet->PutUInt32(0);
  return packet;
}

// Numbers before one or more secrets.
static SSHPacketPointer Message(uint8_t number, std::initializer_list<uint32_t> numbers,
                                int secrets = 1) {
  auto packet = SSHPacket::Message(number);
  for (const uint32_t value : numbers) packet->PutUInt32(value);
  while (secrets-- > 0) packet->PutString(kSecret);
  return packet;
}

TEST(PacketTrace, ShowsNoSecretWhereverAPacketIsCut) {
  // Message 61 begins with the number of answers. The count 0xFFFFFFFF promises far more than the
  // two that follow, which must be hidden all the same.
  const SSHPacketPointer packets[] = {
      Login("password", false), Login("password", true),
      Message(61, {3}, 3),      Message(61, {0xFFFFFFFF}, 2),
      Message(94, {7}),         Message(95, {7, 1}),
      DisplayRequest(),         Message(9, {}),  // the password of SSH-1
      Message(23, {7}),                          // SSH-1's channel data
      Message(41, {}),                           // SSH-1's answer to a challenge
  };
  for (const SSHPacketPointer& packet : packets) {
    // The cuts run from nothing to the whole packet, so some fall within a secret or the length
    // before it.
    for (size_t length = 0; length <= packet->GetLength(); ++length) {
      const VUnicodeString text = FormatPayload(packet->GetView().first(length), ChannelData::Hide);
      ASSERT_EQ(text.Find(kSecretByte), -1) << packet->GetMessageNumber() << " " << length;
    }
    // A dump that left the secret out altogether would pass the search above, so the X's have to
    // be there.
    EXPECT_NE(FormatPayload(packet->GetView(), ChannelData::Hide).Find(kHidden), -1);
  }
}

TEST(PacketTrace, LeavesTheRestReadable) {
  Lines output;
  Login("password", false)->Trace(1, L"SEND: ", output);
  // Five bytes of room come before the message number, 32 in hex for 50. The secret is longer than
  // eight bytes but appears as a length of 8 and eight X's, so its length isn't given away either.
  // The offsets on the left are decimal.
  EXPECT_EQ(output.lines,
            L"SEND: "
            L"00000000 | 00 00 00 00 00 32 00 00 00 04 6d 61 72 79 00 00  .....2....mary..\n"
            L"00000016 | 00 0e 73 73 68 2d 63 6f 6e 6e 65 63 74 69 6f 6e  ..ssh-connection\n"
            L"00000032 | 00 00 00 08 70 61 73 73 77 6f 72 64 00 00 00 00  ....password....\n"
            L"00000048 | 08 58 58 58 58 58 58 58 58                       .XXXXXXXX       \n");

  // Neither is a secret: a key's log-in, and the data of a channel that doesn't hide it.
  const SSHPacketPointer data = Message(94, {7});
  EXPECT_NE(
      FormatPayload(Login("publickey", false)->GetView(), ChannelData::Hide).Find(kSecretByte), -1);
  EXPECT_NE(FormatPayload(data->GetView(), ChannelData::Show).Find(kSecretByte), -1);

  output.lines.Empty();
  // Trace has no argument for channel data, so the packet itself has to remember that its data is
  // to be hidden.
  data->HideChannelData();
  data->Trace(5, nullptr, output);
  EXPECT_EQ(output.lines, L"");  // more detailed than asked for
  data->Trace(4, nullptr, output);
  EXPECT_EQ(output.lines.Find(kSecretByte), -1);
}
