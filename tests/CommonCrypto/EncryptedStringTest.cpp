/*
 * Checks how secrets are enciphered under a key made from a pass phrase, and when they open again.
 * Keys with the same pass phrase open each other's texts even if their salts differ, while the
 * binary form needs a key with the same salt too. The tests also cover damaged texts, a change of
 * key, a key shared with forked processes, and the bytes in which keys travel.
 */
#include "CommonCrypto/EncryptedString.h"

#include <gtest/gtest.h>

#include "CommonCrypto/EncryptedBinary.h"
#include "CommonCrypto/SharedStringKey.h"
#include "Library/VUtils/text/Hex.h"
#include "tests/support/ChildProcess.h"

using Key = VEncryptedStringKeyData;

// Turns the outcome into a text that can be compared: (closed) means that the key didn't open it,
// and (unchanged) would show a success that wrote nothing.
static VUnicodeString Open(const VEncryptedString& text, const Key::Pointer& key) {
  VUnicodeString secret(L"(unchanged)");
  return text.GetPlainText(secret, key.Get()) ? secret : VUnicodeString(L"(closed)");
}

TEST(EncryptedString, KeepsSecretsOfAnyLength) {
  const auto key = Key::Create(L"pass phrase", nullptr);
  ASSERT_TRUE(key);
  // Characters of text: prefix, salt, and whole blocks that hold the secret, its length and digest,
  // and at least 8 bytes of padding.
  static constexpr struct {
    const wchar_t* secret;
    // 44 bytes go in besides the secret. With 20 bytes of secret that makes 64, which is four AES
    // blocks or 128 digits, and 3 + 32 for prefix and salt give 163. One byte more needs a fifth
    // block: 195.
    int length;
  } kCases[] = {{L"", 131},
                {L"10 of «»", 163},
                {L"20 bytes of secret..", 163},
                {L"21 bytes of secret...", 195},
                {L"\U0001F511 key", 131 + 32}};
  for (const auto& test : kCases) {
    VEncryptedString text;
    ASSERT_TRUE(text.SetPlainText(test.secret, key.Get()));
    EXPECT_EQ(text.GetEncryptedText().GetLength(), test.length) << text.GetEncryptedText();
    EXPECT_EQ(Open(text, key), test.secret);

    // Setting the secret that is already there, with the same key, keeps the text as it is.
    const VUnicodeString before = text.GetEncryptedText();
    EXPECT_TRUE(text.SetPlainText(test.secret, key.Get()));
    EXPECT_EQ(text.GetEncryptedText(), before);
    EXPECT_TRUE(text.SetPlainText(L"another", key.Get()));
    EXPECT_EQ(Open(text, key), L"another");
  }
}

// Made with other implementations of the algorithms.
static const wchar_t kText3[] =
    L"03:000102030405060708090a0b0c0d0e0f1657e153f41ecf19a4f57b08d2168eecfc66b5b1c1f79661b33d6794e2"
    L"858de6b65a4d849098f0fcd5aee390ee55fe3f8630fc90319b4f4546b7386ecc705f15";
static const wchar_t kText2[] =
    L"02:db59ee72b2b240efc670372e66dcf48ee98f58f7ab18c9414209092f5759c1a562f911924c1815c854656cb43b"
    L"cda6dfd52053f8a1c49be49ff7b2059191e022";

TEST(EncryptedString, ReadsStoredTexts) {
  for (VUnicodeString stored : {kText3, kText2}) {
    VEncryptedString text;
    text.SetEncryptedText(stored);
    VUnicodeString secret;
    EXPECT_TRUE(text.GetPlainTextWithPassphrase(secret, L"öpen")) << stored;
    EXPECT_EQ(secret, L"päss");
    EXPECT_FALSE(text.GetPlainTextWithPassphrase(secret, L"open"));
    // The refused call left the earlier secret in place.
    EXPECT_EQ(secret, L"päss");

    // A key for any other salt will do when its pass phrase is the same.
    EXPECT_EQ(Open(text, Key::Create(L"öpen", nullptr)), L"päss");
    // Hex digits may be in either case.
    stored.MakeUpper();
    text.SetEncryptedText(stored);
    EXPECT_EQ(Open(text, Key::Create(L"öpen", nullptr)), L"päss");
  }
}

TEST(EncryptedString, RefusesDamagedTexts) {
  const VUnicodeString whole = kText3;
  VEncryptedString intact;
  intact.SetEncryptedText(whole);
  // Derived for this text's own salt, and shown to open it, so a refusal below comes from the
  // damage.
  const auto key = intact.DeriveKey(L"öpen");
  ASSERT_EQ(Open(intact, key), L"päss");
  VArray<VUnicodeString> damaged;
  // Cuts within the prefix (2), after it (3), within the salt (34), after it (35), after one and
  // two blocks (67, 99), and one digit short of a block (130, 162).
  for (const size_t length : {2, 3, 34, 35, 67, 99, 130, 162}) damaged.Add(whole.Left(length));
  for (const size_t index : {1, 3, 36, 68, 100, 120}) {
    VUnicodeString text = whole;
    // A 1 becomes 2 and any other character 1, so the text really changes. The places lie in the
    // prefix, the salt and the first three blocks.
    text.SetAt(index, text[index] == L'1' ? L'2' : L'1');
    damaged.Add(text);
  }
  damaged.Add(whole.Left(162) + L"g");
  // One byte more, and the length is no longer a multiple of the block.
  damaged.Add(whole + L"00");
  for (const VUnicodeString& stored : damaged) {
    VEncryptedString text;
    text.SetEncryptedText(stored);
    EXPECT_EQ(Open(text, key), L"(closed)") << stored;
  }
}

TEST(EncryptedString, ReenciphersOnlyWhatTheOldKeyOpens) {
  const auto oldKey = Key::Create(L"old", nullptr), newKey = Key::Create(L"new", nullptr);
  VEncryptedString text;
  ASSERT_TRUE(text.SetPlainText(L"secret", oldKey.Get()));
  const VUnicodeString before = text.GetEncryptedText();

  // Without an old key the new one would have to open the text, which it can't yet.
  EXPECT_FALSE(text.Reencipher(nullptr, newKey.Get()));
  EXPECT_FALSE(text.Reencipher(Key::Create(L"wrong", nullptr).Get(), newKey.Get()));
  EXPECT_FALSE(text.Reencipher(oldKey.Get(), nullptr));
  EXPECT_EQ(text.GetEncryptedText(), before);

  EXPECT_TRUE(text.Reencipher(oldKey.Get(), newKey.Get()));
  EXPECT_EQ(Open(text, newKey), L"secret");
  EXPECT_EQ(Open(text, oldKey), L"(closed)");
  EXPECT_TRUE(text.Reencipher(nullptr, newKey.Get()));  // the text has the new key already
  EXPECT_EQ(Open(text, newKey), L"secret");
}

TEST(EncryptedString, ProcessesOpenEachOthersTextsOnceTheyShareTheKey) {
  const auto encipherInChild = [] {
    const std::string answer = AnswerOfChild([] {
      VEncryptedString text;
      text.SetPlainText(L"shared", GetEncryptedStringKey().Get());
      return std::string(VString(text.GetEncryptedText()));
    });
    VEncryptedString text;
    text.SetEncryptedText(VUnicodeString(answer.c_str()));
    return text;
  };
  // This child runs before there is a shared key, so the parent can't open its text. The later one
  // enciphers with the key that the parent has too.
  const VEncryptedString early = encipherInChild();
  ASSERT_TRUE(InitializeProtectedStrings());
  ASSERT_TRUE(InitializeProtectedStrings());
  const VEncryptedString late = encipherInChild();
  EXPECT_EQ(Open(late, GetEncryptedStringKey()), L"shared");
  EXPECT_EQ(Open(early, GetEncryptedStringKey()), L"(closed)");
}

TEST(EncryptedString, TextsAndKeysTravelAsBytes) {
  using namespace std::literals;
  const auto other = Key::Create(L"pass phrase", nullptr);
  for (const auto& key : {Key::Create(L"pass phrase", nullptr), Key::Derive(L"pass phrase", {})}) {
    const VString stored = WriteEncryptedStringKey(*key);
    const std::string_view keyBytes = stored;
    // Big-endian numbers: 2 for a key without a salt or 3 for one with it, then 10 as the length
    // of the cipher's name, and after the name the salt's length, 0 or 16.
    const auto head = key->GetSalt().empty() ? "\0\0\0\2\0\0\0\naes256-cbc\0\0\0\0"sv
                                             : "\0\0\0\3\0\0\0\naes256-cbc\0\0\0\x10"sv;
    EXPECT_TRUE(keyBytes.starts_with(head));
    // A key that was cut short has to be refused wherever the cut falls.
    for (size_t size = 0; size < keyBytes.size(); ++size) {
      ASSERT_FALSE(ReadEncryptedStringKey(keyBytes.substr(0, size))) << size;
    }
    const auto copy = ReadEncryptedStringKey(keyBytes);
    ASSERT_TRUE(copy);

    VString bytes, secret;
    ASSERT_TRUE(EncipherBinary("secret", *key, nullptr, bytes));
    // The same pass phrase isn't enough here, as the other key has a salt of its own.
    EXPECT_FALSE(DecipherBinary(bytes, *other, secret));
    EXPECT_TRUE(DecipherBinary(bytes, *copy, secret));
    EXPECT_EQ(secret, "secret");

    // The same bytes in hexadecimal are a text, and the copy still knows the pass phrase.
    const std::vector<uint8_t> rest(bytes.c_str() + 3, bytes.c_str() + bytes.length());
    VEncryptedString text;
    // The 3 characters of the prefix are the same in both forms; only what follows turns into
    // digits.
    text.SetEncryptedText(VUnicodeString(bytes.Left(3)) +
                          VBytesToHex(rest.data(), rest.size(), hex_flags::kNoColons));
    EXPECT_EQ(Open(text, key), L"secret");
    ASSERT_TRUE(text.SetPlainText(L"another salt", other.Get()));
    EXPECT_EQ(Open(text, copy), L"another salt");
  }
}
