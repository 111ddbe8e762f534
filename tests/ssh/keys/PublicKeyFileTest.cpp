/*
 * Writes public keys to files in a temporary folder and reads them back, partly by way of
 * ssh-keygen, so that the library isn't judged by its own output alone. The tests cover the round
 * trip between two formats, the removal of keys and the options of authorized keys. The last one
 * goes through OpenKeyStore, which must tell a store without keys from a file in no known format.
 * It also registers an opener, which later calls of OpenKeyStore would meet if
 * ClearKeyStoreOpeners didn't end the test.
 */
#include <filesystem>

#include "KeyTools.h"
#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "ssh/keys/StandardKeyFile.h"

using namespace SSH2;

static std::unique_ptr<PublicKey> MakePublicKey(const char* algorithm = "ssh-ed25519") {
  const auto key = CreatePrivateKey(algorithm);
  EXPECT_TRUE(key->Generate(0));
  return key->GetPublicKey().Clone();
}

// A missing attribute leaves the preset value, so "(none)" stays distinct from an attribute that
// is there but empty.
static VUnicodeString GetAttribute(const KeyBase& key, const wchar_t* name) {
  VUnicodeString value(L"(none)");
  key.GetAttribute(name, value);
  return value;
}

TEST(StandardKeyFile, GoesToOpenSSHAndBack) {
  TemporaryFolder folder;
  const std::string path = folder / "key", line = folder / "key.pub";
  const auto key = MakePublicKey("ecdsa-sha2-nistp521");
  // In UTF-8 this takes 400 bytes, so it has to be folded over several lines, and a fold may fall
  // between the two bytes of a character.
  const std::wstring comment(200, L'\u00e9');
  // In this format a colon ends a header's name, and a backslash at the end of a line continues
  // it. Here both belong to the value.
  static constexpr wchar_t kCommand[] = L"run \"a: b\" C:\\";
  key->SetAttribute(L"Comment", comment.c_str());
  key->SetAttribute(L"X-Command", kCommand);
  // Written as it stands, the line break would let the rest pass for a header of its own.
  key->SetAttribute(L"Subject", L"me\nx-key-usage: everything");
  WriteTestFile(path, std::string(ExportPublicKeyRfc4716(*key)));
  Shell("ssh-keygen -i -f " + path + " >" + line);
  EXPECT_TRUE(LoadPublicKey(line)->Equals(*key));
  EXPECT_EQ(Shell("awk 'length($0) > 72' " + path), "");

  const auto read = LoadPublicKey(path);
  ASSERT_TRUE(read);
  EXPECT_TRUE(read->Equals(*key));
  EXPECT_EQ(GetAttribute(*read, L"Comment"), comment.c_str());
  EXPECT_EQ(GetAttribute(*read, L"X-Command"), kCommand);
  EXPECT_EQ(GetAttribute(*read, L"x-key-usage"), L"(none)");

  Shell("ssh-keygen -e -f " + line + " >" + path);
  EXPECT_TRUE(LoadPublicKey(path)->Equals(*key));
}

TEST(StandardKeyFile, RemovesKeysAndAtLastItself) {
  TemporaryFolder folder;
  const std::string path = folder / "keys";
  const auto first = MakePublicKey(), second = MakePublicKey();
  WriteTestFile(path, std::string(ExportPublicKeyRfc4716(*first)) +
                          std::string(ExportPublicKeyRfc4716(*second)));
  const auto file = OpenFile(path);
  ASSERT_TRUE(file->MoveNext() && file->MoveNext());
  EXPECT_TRUE(file->GetKey()->Equals(*second));
  EXPECT_FALSE(file->MoveNext());
  EXPECT_EQ(file->GetLastError().GetMessageId(), msg::ObjectNotFound);

  EXPECT_FALSE(file->RemoveKey(*MakePublicKey()));
  // The walk has passed the end by now, so removal can't depend on the current key. LoadPublicKey
  // then opens the path anew, which shows that the change reached the disk.
  EXPECT_TRUE(file->RemoveKey(*first));
  EXPECT_TRUE(LoadPublicKey(path)->Equals(*second));
  EXPECT_TRUE(file->RemoveKey(*second));
  EXPECT_FALSE(std::filesystem::exists(path));
}

// A key is admitted with its limits or not at all.
TEST(OpenSSHPublicKeyFile, HonoursOptionsOfAuthorizedKeys) {
  // Each text goes directly before the same key line, so it brings the space or tab that ends it.
  // Commas and spaces within quotes end nothing, and a backslash keeps a quote from closing the
  // value: command="echo \"a, b\" AAAA" yields echo "a, b" AAAA.
  static constexpr struct {
    const char* options;
    const wchar_t* command;  // null: the line gives no key
  } kCases[] = {
      {"", L"(none)"},
      {"command=\"echo \\\"a, b\\\" AAAA\" ", L"echo \"a, b\" AAAA"},
      {"pty,COMMAND=\"\",environment=\"A=b c\"\t", L""},
      {"restrict ", nullptr},
      {"from=\"10.0.0.1\" ", nullptr},
      {"command=\"x\",no-port-forwarding ", nullptr},
      {"cert-authority ", nullptr},
      {"expiry-time=\"20300101\" ", nullptr},
      {"unknown ", nullptr},
      {"command=x ", nullptr},
      {"command=\"x\"pty ", nullptr},
      {"command=\"x\",Command=\"y\" ", nullptr},
      {"", nullptr},  // refused lines above it have the same key
  };
  TemporaryFolder folder;
  const auto key = MakePublicKey();
  const std::string path = folder / "authorized_keys";
  const auto file = CreateKeyFileByFormat(KeyFileFormat::OpenSSHPublic, Wide(path).c_str());
  file->SetAttribute(L"Comment", L"some one");
  ASSERT_TRUE(file->SavePublicKey(*key));
  const std::string line = ReadTestFile(path);

  std::string text = "# a comment\r\n\n";
  for (const auto& test : kCases) text += test.options + line;
  // Two damaged lines end the file. One names another algorithm than its key data does; the other
  // holds just three zero bytes (AAAA) and has no line break. Both still count as entries, but
  // without a key.
  text += "ssh-rsa " + line.substr(line.find(' ') + 1) + "ssh-ed25519 AAAA";
  WriteTestFile(path, text);
  const auto keys = OpenFile(path);
  ASSERT_TRUE(keys);
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.options);
    ASSERT_TRUE(keys->MoveNext());
    const auto found = keys->GetKey();
    ASSERT_EQ(found != nullptr, test.command != nullptr);
    if (!found) {
      EXPECT_EQ(keys->GetLastError().GetMessageId(), msg::AuthorizedKeyPassedOver);
      continue;
    }
    EXPECT_TRUE(found->Equals(*key));
    EXPECT_EQ(GetAttribute(*found, L"X-Command"), test.command);
    EXPECT_EQ(GetAttribute(*found, L"Comment"), L"some one");
  }
  for (int i = 0; i < 2; ++i) {
    ASSERT_TRUE(keys->MoveNext());
    EXPECT_FALSE(keys->GetKey());
  }
  EXPECT_FALSE(keys->MoveNext());
  EXPECT_FALSE(keys->RemoveKey(*key));
  EXPECT_EQ(keys->GetLastError().GetMessageId(), msg::PublicKeyRemovalUnsupported);
}

// This is about 690 KB, well below the sizes refused below. The names all differ, so comparing
// each with those before it would take some 5 billion steps.
static std::string ManyHeaders() {
  std::string text = "---- BEGIN SSH2 PUBLIC KEY ----\n";
  for (int i = 0; i < 100'000; ++i) text += std::to_string(i) + ":\n";
  return text + "---- END SSH2 PUBLIC KEY ----\n";
}

TEST(KeyStore, OpensWhatItKnows) {
  TemporaryFolder folder;
  const std::string path = folder / "file";
  // A file with nothing but comments is a store without keys, even at 2 MiB. One byte past 16 MiB,
  // the same content is refused for its size.
  static const struct {
    std::string contents;
    uint32_t error;
  } kCases[] = {
      {"", 0},
      {"# nothing but this\n", 0},
      {"some text\nof two lines\n", msg::FileFormatIncorrect},
      {std::string(8, '\0'), msg::FileFormatIncorrect},
      {std::string(2 << 20, '#'), 0},
      {std::string((16 << 20) + 1, '#'), msg::FileFormatIncorrect},
      {"---- BEGIN SSH2 PUBLIC KEY ----\nAAAA\n", msg::FileFormatIncorrect},
      {ManyHeaders(), msg::FileFormatIncorrect},  // without reading for minutes
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.contents.substr(0, 40));
    WriteTestFile(path, test.contents);
    VReportMessageParams error;
    const auto store = OpenKeyStore(Wide(path).c_str(), error);
    EXPECT_EQ(store.Get() != nullptr, test.error == 0);
    EXPECT_EQ(error.GetMessageId(), test.error);
    EXPECT_TRUE(!store || !store->MoveNext());
  }
  VReportMessageParams error;
  EXPECT_FALSE(OpenKeyStore(Wide(folder / "missing").c_str(), error));
  EXPECT_EQ(error.GetMessageId(), ENOENT);

  // Openers are asked first. If one reports a failure, the name isn't tried as a key file.
  RegisterKeyStoreOpener(
      [](const wchar_t* name, KeyStoreOptions, VReportMessageParams& failure) -> KeyStorePointer {
        if (std::wstring_view(name).starts_with(L"token::")) failure.Reset(msg::CipherUnsupported);
        return {};
      });
  EXPECT_FALSE(OpenKeyStore(L"token::x", error));
  EXPECT_EQ(error.GetMessageId(), msg::CipherUnsupported);
  WriteTestFile(path, "");
  // The opener reports nothing for this name, so the file is tried. `error` still holds the
  // failure of the call before, which must not count against this one.
  EXPECT_TRUE(OpenKeyStore(Wide(path).c_str(), error));
  ClearKeyStoreOpeners();
}
