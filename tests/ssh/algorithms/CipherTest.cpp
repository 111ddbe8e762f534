#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "CommonCrypto/primitives/ByteOrder.h"
#include "Library/VUtils/text/Hex.h"
#include "ssh/algorithms/AlgorithmRegistries.h"

using namespace SSH2;

using Bytes = std::vector<uint8_t>;

static Bytes Sequence(size_t count, int factor, int first) {
  Bytes bytes(count);
  for (size_t i = 0; i < count; ++i) bytes[i] = static_cast<uint8_t>(first + factor * i);
  return bytes;
}

static const Bytes kKey = Sequence(64, 1, 1);
static const Bytes kIV = Sequence(24, 1, 0xA1);
static const Bytes kText = Sequence(96, 7, 3);

static VUnicodeString Tail(const Bytes& bytes, size_t count) {
  return VBytesToHex(bytes.data() + bytes.size() - count, count, hex_flags::kNoColons);
}

static std::unique_ptr<Cipher> Create(const char* name, int ssh1Number) {
  return name ? CreateCipher(name) : CreateCipherBySSH1Number(ssh1Number);
}

// The text is enciphered in pieces, like packets that follow each other. Its last bytes must be
// those that OpenSSL gives.
TEST(Ciphers, EncipherAsOthersDo) {
  const struct {
    const char* name;
    int ssh1Number;
    const wchar_t* expected;
  } cases[] = {
      {"aes256-ctr", 0, L"3057a1cf64cfc6bdee35c60e3e0f1db9"},
      {"aes192-ctr", 0, L"81c55923a1ba81f8eb5eb28a623398ed"},
      {"aes128-ctr", 0, L"5b07fa5aa3988898fe8bebd683d11a32"},
      {"aes256-cbc", 0, L"1e60edf05387b2567eddc47ab9cc3d22"},
      {"aes192-cbc", 0, L"ed6e91545d2fa40ad605e1e5fa5f736a"},
      {"aes128-cbc", 0, L"1679125f6e0c20e9b9847fe7d189bb37"},
      {"3des-cbc", 0, L"7ef1bfb8ff2367d26cb47df9084a8af3"},
      {"blowfish-cbc", 0, L"b3e052865fa4858d600a7b96649f28e4"},
      {"arcfour", 0, L"e9dab844c104c3bce7c7839587bc59b8"},
      {"none", 0, L"333a41484f565d646b727980878e959c"},
      {nullptr, 2, L"78a4f652265dfda76c2a19037d50c240"},
      {nullptr, 3, L"a0825f7c947be9d9465bfe1287344ca0"},
      {nullptr, 5, L"e9dab844c104c3bce7c7839587bc59b8"},
      {nullptr, 6, L"b080e46c3ae2e9967d6093fce70e88a3"},
  };
  for (const auto& [name, ssh1Number, expected] : cases) {
    const auto sender = Create(name, ssh1Number), receiver = Create(name, ssh1Number);
    ASSERT_TRUE(sender && receiver) << ssh1Number;
    sender->SetEncryptionKey(kIV.data(), kKey.data());
    receiver->SetDecryptionKey(kIV.data(), kKey.data());
    Bytes text = kText;
    sender->Encrypt(text.data(), 16);
    sender->Encrypt(text.data() + 16, 80);
    EXPECT_EQ(Tail(text, 16), expected) << (name ? name : "SSH-1");
    receiver->Decrypt(text.data(), 48);
    receiver->Decrypt(text.data() + 48, 48);
    EXPECT_EQ(text, kText);
  }
}

TEST(Ciphers, TwofishGivesItsPublishedVector) {
  Bytes key(32), iv(16), text(16);
  ASSERT_TRUE(
      VHexToBytes(L"0123456789abcdeffedcba987654321000112233445566778899aabbccddeeff", key.data()));
  const auto cipher = CreateCipher("twofish-cbc");
  cipher->SetEncryptionKey(iv.data(), key.data());
  cipher->Encrypt(text.data(), text.size());
  EXPECT_EQ(Tail(text, 16), L"37527be0052334b89f0cfccae87cfa20");
}

static Bytes Packet(size_t size, size_t tagLength) {
  Bytes packet(4 + size + tagLength);
  StoreBig(packet.data(), static_cast<uint32_t>(size));
  std::ranges::copy(Sequence(size, 7, 3), packet.begin() + 4);
  return packet;
}

// The second of two packets is compared: before it, GCM's counter has passed from its highest value
// to 0.
TEST(AeadCiphers, SealAsOthersDo) {
  const Bytes iv = {1, 2, 3, 4, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
  const struct {
    const char* name;
    const wchar_t* length;
    const wchar_t* end;
  } cases[] = {
      {"aes256-gcm@openssh.com", L"00000040",
       L"7c0e3d392b8382859e8aec7e52cd5b1e47495bdf5ea26c4de34038409b6879d5"},
      {"aes128-gcm@openssh.com", L"00000040",
       L"4d633664d0e10ad71c3c9e20ede8336f54a20546b3cfc76554a9380715f60e4e"},
      {"chacha20-poly1305@openssh.com", L"fcad3dcb",
       L"71630114bf2d304a67af35b21053ae1667972fbca9f638dd0b8826ed60bd8026"},
  };
  for (const auto& [name, length, end] : cases) {
    const auto cipher = CreateCipher(name);
    cipher->SetEncryptionKey(iv.data(), kKey.data());
    Bytes packet;
    for (const uint32_t sequence : {0xFFFFFFFEu, 0xFFFFFFFFu}) {
      packet = Packet(64, 16);
      cipher->Seal(sequence, packet.data(), 68, packet.data() + 68);
    }
    EXPECT_EQ(Tail(packet, 32), end) << name;
    packet.resize(4);
    EXPECT_EQ(Tail(packet, 4), length) << name;
  }
}

TEST(AeadCiphers, OpenOnlyWhatWasSealed) {
  for (const char* name : {"aes256-gcm@openssh.com", "chacha20-poly1305@openssh.com"}) {
    const auto sender = CreateCipher(name), receiver = CreateCipher(name);
    const size_t tagLength = sender->GetTagLength();
    sender->SetEncryptionKey(kIV.data(), kKey.data());
    receiver->SetDecryptionKey(kIV.data(), kKey.data());
    uint32_t sequence = 0;
    for (; sequence < 300; ++sequence) {
      const size_t size = 16 * (1 + sequence * sequence % 2048);
      const Bytes clear = Packet(size, tagLength);
      Bytes packet = clear;
      uint8_t* tag = packet.data() + 4 + size;
      sender->Seal(sequence, packet.data(), 4 + size, tag);
      ASSERT_EQ(receiver->DecryptLength(sequence, packet.data()), size);
      ASSERT_TRUE(receiver->Open(sequence, packet.data(), 4 + size, tag));
      ASSERT_TRUE(std::equal(clear.begin() + 4, clear.end() - tagLength, packet.begin() + 4));
    }
    for (const size_t changed : {0, 4, 67, 68, 83}) {  // length, text and tag
      Bytes packet = Packet(64, tagLength);
      sender->Seal(sequence, packet.data(), 68, packet.data() + 68);
      packet[changed] ^= 1;
      EXPECT_FALSE(receiver->Open(sequence++, packet.data(), 68, packet.data() + 68)) << changed;
    }
  }
}

TEST(Ciphers, UnknownOnesAreNull) {
  EXPECT_FALSE(CreateCipher("AES256-CTR"));
  EXPECT_FALSE(CreateCipher(""));
  EXPECT_FALSE(CreateCipherBySSH1Number(1));
  EXPECT_FALSE(CreateCipherBySSH1Number(-1));
}
