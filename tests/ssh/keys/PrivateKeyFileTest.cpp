#include <sys/stat.h>

#include <filesystem>

#include "CommonCrypto/primitives/Crc32.h"
#include "KeyTools.h"
#include "ssh/keys/Armour.h"
#include "ssh/keys/Fingerprints.h"

using namespace SSH2;

static constexpr wchar_t kPassphrase[] = L"gr\u00fcn";  // UTF-8 in every file
static constexpr char kShellPassphrase[] = "'gr\xc3\xbcn'";

static std::string PublicLine(const PublicKey& key) {
  TemporaryFolder folder;
  const std::string path = folder / "key.pub";
  EXPECT_TRUE(
      CreateKeyFileByFormat(KeyFileFormat::OpenSSHPublic, Wide(path).c_str())->SavePublicKey(key));
  return ReadTestFile(path);
}

// Our keys of every kind in both of OpenSSH's formats, in clear and not: ssh-keygen finds the same
// public key in them, shows our fingerprints, and changes the passphrase.
TEST(PrivateKeyFile, OpenSSHTakesOurs) {
  TemporaryFolder folder;
  const std::string path = folder / "key";
  for (const KeyKind& kind : kKinds) {
    if (!IsInOpenSSH("key", kind.algorithm)) continue;
    SCOPED_TRACE(kind.algorithm);
    const auto key = CreatePrivateKey(kind.algorithm);
    ASSERT_TRUE(key->Generate(kind.bits));
    EXPECT_EQ(key->GetPublicKey().GetBitSize(), kind.bits);
    key->SetAttribute(L"Comment", L"me");
    const std::string line = PublicLine(key->GetPublicKey());

    ASSERT_TRUE(SaveKey(*key, path, KeyFileFormat::OpenSSHPrivateV1));
    EXPECT_EQ(Shell("ssh-keygen -y -f " + path), line.substr(0, line.size() - 1) + " me\n");
    const std::string fingerprints(
        VString(DescribeHostKeyFingerprints(key->GetPublicKey())).c_str());
    for (const char* hash : {"md5", "sha256"}) {
      // «1024 MD5:01:23:... me (RSA)»
      std::string shown = Shell("ssh-keygen -l -f " + path + " -E " + hash);
      shown = shown.substr(shown.find(':') + 1);
      shown = shown.substr(0, shown.find(' '));
      EXPECT_NE(fingerprints.find(shown), shown.npos) << shown;
    }
    Shell("ssh-keygen -q -p -a 1 -Z aes128-cbc -N " + std::string(kShellPassphrase) + " -f " +
          path);
    const auto again = LoadPrivateKey(path, kPassphrase);
    ASSERT_TRUE(again);
    EXPECT_TRUE(again->GetPublicKey().Equals(key->GetPublicKey()));

    const bool hasPem = key->GetAlgorithmName() != "ssh-ed25519";
    EXPECT_EQ(SaveKey(*key, path, KeyFileFormat::OpenSSHPrivate, kPassphrase), hasPem);
    if (hasPem) {
      EXPECT_EQ(Shell("ssh-keygen -y -P " + std::string(kShellPassphrase) + " -f " + path), line);
    }
  }
}

TEST(PrivateKeyFile, EveryCipherOpensAgain) {
  TemporaryFolder folder;
  const std::string path = folder / "key";
  const auto key = CreatePrivateKey("ecdsa-sha2-nistp256");
  ASSERT_TRUE(key->Generate(0));
  static constexpr struct {
    KeyFileFormat format;
    const char* cipher;
    uint32_t error;
  } kCases[] = {
      {KeyFileFormat::OpenSSHPrivateV1, nullptr, 0},
      {KeyFileFormat::OpenSSHPrivateV1, "3des-cbc", 0},
      {KeyFileFormat::OpenSSHPrivateV1, "aes256-gcm@openssh.com", msg::CipherUnsupported},
      {KeyFileFormat::OpenSSHPrivate, "aes256-cbc", 0},
      {KeyFileFormat::OpenSSHPrivate, "3des-cbc", 0},
      {KeyFileFormat::OpenSSHPrivate, "aes256-ctr", msg::CipherUnsupported},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.cipher ? test.cipher : "default");
    const auto file = CreateKeyFileByFormat(test.format, Wide(path).c_str());
    EXPECT_EQ(file->SavePrivateKey(*key, kPassphrase, test.cipher), test.error == 0);
    EXPECT_EQ(file->GetLastError().GetMessageId(), test.error);
    if (test.error) continue;
    EXPECT_EQ(Shell("ssh-keygen -y -P " + std::string(kShellPassphrase) + " -f " + path),
              PublicLine(key->GetPublicKey()));
    EXPECT_TRUE(LoadPrivateKey(path, kPassphrase));
  }
}

// What ssh-keygen and puttygen write of every kind, in clear and under a passphrase.
TEST(PrivateKeyFile, ReadsOthers) {
  static constexpr struct {
    const char* name;
    const char* convert;  // makes $key.other of $key
    bool isEncrypted;
  } kFormats[] = {
      {"openssh-key-v1", "cp $key $key.other && ssh-keygen -q -p -a 1 -N secret -f $key.other",
       true},
      {"PEM", "cp $key $key.other && ssh-keygen -q -p -m PEM -a 1 -N secret -f $key.other", true},
      {"PEM in clear", "cp $key $key.other && ssh-keygen -q -p -m PEM -N '' -f $key.other", false},
      {"PuTTY 2", "$puttygen --ppk-param version=2 --new-passphrase $key.secret", true},
      {"PuTTY 2 in clear", "$puttygen --ppk-param version=2", false},
      {"PuTTY 3",
       "$puttygen --ppk-param version=3,memory=256,passes=2,parallelism=3 --new-passphrase "
       "$key.secret",
       true},
      {"PuTTY 3 in clear", "$puttygen --ppk-param version=3", false},
  };
  for (const KeyKind& kind : kKinds) {
    if (!IsInOpenSSH("key", kind.algorithm)) continue;
    TemporaryFolder folder;
    const std::string path = folder / "key";
    // The comment could be a public key's type and the beginning of its blob.
    Shell("ssh-keygen -q -N '' -C 'a AAAA' -f " + path + " -t " + kind.options);
    const auto expected = LoadPublicKey(path + ".pub");
    ASSERT_TRUE(expected);
    WriteTestFile(path + ".secret", "secret");
    for (const auto& format : kFormats) {
      SCOPED_TRACE(std::string(kind.algorithm) + ", " + format.name);
      std::filesystem::remove(path + ".other");
      Shell("key=" + path + "; puttygen=\"puttygen $key -O private -o $key.other\"; " +
            format.convert);
      const auto file = OpenFile(path + ".other");
      ASSERT_TRUE(file);
      const std::string text = ReadTestFile(path + ".other");
      const bool hidesPublicKey = text.find("Proc-Type") != text.npos;
      EXPECT_EQ(file->IsLoginRequired(), format.isEncrypted);
      EXPECT_EQ(file->NeedsPassphrase(), hidesPublicKey);
      ASSERT_TRUE(file->MoveNext());
      const auto publicKey = file->GetKey();
      EXPECT_EQ(publicKey != nullptr, !hidesPublicKey);
      EXPECT_TRUE(!publicKey || publicKey->Equals(*expected));

      if (format.isEncrypted) {
        for (const wchar_t* wrong : {L"Secret", static_cast<const wchar_t*>(nullptr)}) {
          EXPECT_FALSE(file->GetPrivateKey(wrong));
          EXPECT_EQ(file->GetLastError().GetMessageId(), msg::PassphraseIncorrect);
        }
      }
      const auto key = file->GetPrivateKey(L"secret");
      ASSERT_TRUE(key) << std::hex << file->GetLastError().GetMessageId();
      EXPECT_TRUE(key->GetPublicKey().Equals(*expected));
      EXPECT_FALSE(file->MoveNext());
    }
  }
}

// A locked PEM file shows the key of the file beside it, and everything once it was unlocked.
TEST(PrivateKeyFile, LoginUnlocks) {
  TemporaryFolder folder;
  const std::string path = folder / "key";
  Shell("ssh-keygen -q -m PEM -t ecdsa -N secret -C 'a comment' -f " + path);
  const auto file = OpenFile(path);
  ASSERT_TRUE(file);
  EXPECT_FALSE(file->NeedsPassphrase());
  EXPECT_TRUE(file->IsLoginRequired());
  const auto beside = file->GetKey();
  ASSERT_TRUE(beside);
  VUnicodeString text;
  EXPECT_TRUE(beside->GetAttribute(L"comment", text));
  EXPECT_EQ(text, L"a comment");

  EXPECT_FALSE(file->Login(L"wrong"));
  EXPECT_TRUE(file->IsLoginRequired());
  EXPECT_TRUE(file->Login(L"secret"));
  EXPECT_FALSE(file->IsLoginRequired());
  EXPECT_TRUE(file->GetPrivateKey(nullptr));

  EXPECT_TRUE(file->GetAttribute(L"Format", text));
  EXPECT_EQ(text, L"openssh-key-legacy");
  EXPECT_EQ(file->GetAttributeCount(), 0);

  // A pipe in place of the public file doesn't block.
  Shell("rm " + path + ".pub; mkfifo " + path + ".pub");
  EXPECT_TRUE(OpenFile(path)->NeedsPassphrase());
}

// Tervox's own file is OpenSSH's between other markers, and keeps its headers over a change of
// the passphrase.
TEST(PrivateKeyFile, MarvossFileKeepsItsAttributes) {
  TemporaryFolder folder;
  const std::string path = folder / "key";
  const auto key = CreatePrivateKey("ssh-ed25519");
  ASSERT_TRUE(key->Generate(0));
  const auto file = CreateKeyFileByFormat(KeyFileFormat::MarvossPrivate, Wide(path).c_str());
  file->SetAttribute(L"Comment", L"the host's key");
  file->SetAttribute(L"x-key-usage", L"authentication, sftp");
  ASSERT_TRUE(file->SavePrivateKey(*key, nullptr, "none"));

  const auto opened = OpenFile(path);
  ASSERT_TRUE(opened);
  const auto loaded = opened->GetPrivateKey(nullptr);
  ASSERT_TRUE(loaded);
  ASSERT_TRUE(opened->SavePrivateKey(*loaded, kPassphrase, "aes256-ctr"));
  const auto locked = LoadPublicKey(path);
  ASSERT_TRUE(locked);
  VUnicodeString comment, usage;
  EXPECT_TRUE(locked->Equals(key->GetPublicKey()));
  EXPECT_EQ(
      GetKeyFileFingerprint(Wide(path).c_str(), FingerprintType::MD5),
      key->GetPublicKey().GetFingerprint(FingerprintType::MD5, FingerprintEncoding::Hexadecimal));
  EXPECT_TRUE(locked->GetAttribute(L"comment", comment));
  EXPECT_TRUE(locked->GetAttribute(L"X-Key-Usage", usage));
  EXPECT_EQ(comment, L"the host's key");
  EXPECT_EQ(usage, L"authentication, sftp");

  Shell(
      "sed -i '/: /d; s/^---- BEGIN.*/-----BEGIN OPENSSH PRIVATE KEY-----/;"
      "s/^---- END.*/-----END OPENSSH PRIVATE KEY-----/' " +
      path);
  const std::string line = PublicLine(key->GetPublicKey());
  EXPECT_EQ(Shell("ssh-keygen -y -P " + std::string(kShellPassphrase) + " -f " + path),
            line.substr(0, line.size() - 1) + " the host's key\n");
}

static std::string ArmourSsh1Key(const std::string& classic) {
  static constexpr Armour kArmour = {"---- BEGIN MARVOSS SSH1 PRIVATE KEY ----",
                                     "---- END MARVOSS SSH1 PRIVATE KEY ----",
                                     Armour::Headers::BeforeBody};
  SSHPacket body;
  body.PutBytes(AsBytes(classic));
  body.PutUInt32(Crc32Update(body.GetView().data(), body.GetLength(), 0));
  VString text;
  AppendArmour(text, kArmour, {}, body.GetView());
  return std::string(text);
}

// The classic file, and Tervox's own with the same bytes.
TEST(PrivateKeyFile, ReadsSsh1Keys) {
  TemporaryFolder folder;
  const std::string path = folder / "identity";
  for (const char* passphrase : {"", "secret"}) {
    WriteTestFile(path + ".secret", passphrase);
    Shell("puttygen -q -t rsa1 -b 1024 -C old --new-passphrase " + path + ".secret -o " + path +
          " 2>/dev/null");
    const std::string classic = ReadTestFile(path);
    for (const std::string& contents : {classic, ArmourSsh1Key(classic)}) {
      SCOPED_TRACE(contents.substr(0, 32) + passphrase);
      WriteTestFile(path, contents);
      const auto file = OpenFile(path);
      ASSERT_TRUE(file);
      EXPECT_EQ(file->IsLoginRequired(), *passphrase != 0);
      if (file->IsLoginRequired()) {
        EXPECT_FALSE(file->GetPrivateKey(L"wrong"));
        EXPECT_EQ(file->GetLastError().GetMessageId(), msg::PassphraseIncorrect);
      }
      const auto key = file->GetPrivateKey(L"secret");
      ASSERT_TRUE(key) << std::hex << file->GetLastError().GetMessageId();
      VUnicodeString comment;
      EXPECT_TRUE(key->GetAttribute(L"Comment", comment));
      EXPECT_EQ(comment, L"old");
    }
  }
}

// Saving puts a new file in the old one's place, so that a failure leaves the old one as it was.
TEST(PrivateKeyFile, SavingReplacesTheFile) {
  TemporaryFolder folder;
  const std::string path = folder / "key", old = folder / "old", link = folder / "link";
  const auto key = CreatePrivateKey("ssh-ed25519");
  ASSERT_TRUE(key->Generate(0));
  const auto modeOf = [](const std::string& name) {
    struct stat status;
    return stat(name.c_str(), &status) == 0 ? status.st_mode & 07777 : 0;
  };

  WriteTestFile(path, "before");
  chmod(path.c_str(), 0644);
  std::filesystem::create_hard_link(path, old);
  std::filesystem::create_symlink(path, link);
  ASSERT_TRUE(SaveKey(*key, link, KeyFileFormat::OpenSSHPrivateV1));
  EXPECT_EQ(modeOf(path), 0600u);
  EXPECT_TRUE(std::filesystem::is_symlink(link));
  EXPECT_EQ(ReadTestFile(old), "before");
  EXPECT_FALSE(SaveKey(*key, folder / "missing/key", KeyFileFormat::OpenSSHPrivateV1));
  // A passphrase that can't be encoded doesn't lead to a key in clear.
  EXPECT_FALSE(SaveKey(*key, folder / "clear", KeyFileFormat::OpenSSHPrivateV1, L"half \xD800"));

  const std::string publicPath = folder / "key.pub";
  const auto file = CreateKeyFileByFormat(KeyFileFormat::StandardPublic, Wide(publicPath).c_str());
  const mode_t mask = umask(022);
  EXPECT_TRUE(file->SavePublicKey(key->GetPublicKey()));
  umask(mask);
  EXPECT_EQ(modeOf(publicPath), 0644u);
  chmod(publicPath.c_str(), 0600);
  EXPECT_TRUE(file->SavePublicKey(key->GetPublicKey()));
  EXPECT_EQ(modeOf(publicPath), 0600u);
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.GetPath()), {}), 4);
}
