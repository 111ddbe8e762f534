#include "ssh/client/hostkeys/HostKeyDatabase.h"

#include <gtest/gtest.h>

#include "Library/VUtils/text/Encoding.h"
#include "ssh/keys/PrivateKey.h"
#include "tests/support/TemporaryFolder.h"

namespace SSH2 {
namespace {

using enum HostKeyKind;

struct HostKeyDatabaseTest : testing::Test {
  HostKeyDatabaseTest() { pair->Generate(0); }

  const TemporaryFolder folder;
  const std::string index = folder / "HostKeyDB.txt";
  HostKeyDatabase database{VFileNameFromNative(folder.GetPath())};
  const std::unique_ptr<PrivateKey> pair = CreatePrivateKey("ssh-ed25519");
};

TEST_F(HostKeyDatabaseTest, MatchesByNameAddressAndPort) {
  const char* server = "2,Server.test,192.0.2.7:22,key";
  const struct {
    const char* line;
    HostKeyKind kind;
    KnownHost host;
    size_t found;
  } cases[] = {
      {server, SSH2, {"server.TEST", "192.0.2.7", 22}, 1},
      {server, SSH2, {"server.test", "", 0}, 1},
      {server, SSH2, {"server.test", "192.0.2.7", 2222}, 0},
      {server, SSH2, {"server.test", "192.0.2.8", 22}, 0},
      {server, SSH2, {"other.test", "192.0.2.7", 22}, 0},
      {server, SSH1, {"server.test", "192.0.2.7", 22}, 0},
      {"\"2\",,[::1]:0,\"key\"", SSH2, {"any", "0:0::1", 22}, 1},
      {"2,a,0.0.0.0:22,key", SSH2, {"a", "192.0.2.7", 22}, 0},
      {"2,a,0.0.0.0:22,gone", SSH2, {"a", "", 22}, 0},
      {"2,a,nowhere,key", SSH2, {"a", "", 22}, 0},
      {"#2,a,0.0.0.0:22,key", SSH2, {"a", "", 22}, 0},
      {"C,*.corp.test,0.0.0.0:0,key", Authority, {"db.Corp.test", "192.0.2.7"}, 1},
      {"C,*.corp.test,0.0.0.0:0,key", Authority, {"a.db.corp.test", ""}, 0},
      {"C,*.corp.test,0.0.0.0:0,key", Authority, {"corp.test", ""}, 0},
      {"C,::,192.0.2.7,key", Authority, {"any", "192.0.2.7"}, 1},
      {"C,::,0.0.0.0,key", Authority, {"any", "192.0.2.7"}, 0},
  };
  WriteTestFile(folder / "key", "");
  for (const auto& test : cases) {
    WriteTestFile(index, test.line);
    EXPECT_EQ(database.Find(test.kind, test.host).size(), test.found)
        << test.line << test.host.name;
  }
}

TEST_F(HostKeyDatabaseTest, AddsAndRemovesLinesAndKeepsTheOthers) {
  const PublicKey& key = pair->GetPublicKey();
  WriteTestFile(index, "# mine\r\nthree,odd,fields\r\n2,alias,0.0.0.0:1,corp.test__0.pub\r\n");
  const std::string before = "\xEF\xBB\xBF" + ReadTestFile(index);
  ASSERT_TRUE(database.AddEntry(key, SSH2, {"Server", "192.0.2.7", 22}));
  ASSERT_TRUE(database.AddEntry(key, SSH2, {"Server", "192.0.2.7", 22}));
  ASSERT_TRUE(database.AddEntry(key, SSH1, {"a,../b", "::1", 22}));
  ASSERT_TRUE(database.AddCertificateAuthority(key, "*.corp.test"));
  EXPECT_FALSE(database.AddCertificateAuthority(key, "corp.test"));
  EXPECT_FALSE(database.AddEntry(key, SSH2, {"a\n2,bank", "", 22}));
  EXPECT_EQ(ReadTestFile(index), before +
                                     "2,Server,192.0.2.7:22,server_192.0.2.7_22.pub\r\n"
                                     "2,Server,192.0.2.7:22,server_192.0.2.7_22(0001).pub\r\n"
                                     "1,\"a,../b\",[::1]:22,\"ssh1_a,.._b___1_22.pub\"\r\n"
                                     "C,*.corp.test,0.0.0.0:0,corp.test__0.pub\r\n");

  // If a user has deleted a key's file, a new line replaces the key's old one.
  const std::string added = ReadTestFile(index);
  std::filesystem::remove(folder / "corp.test__0.pub");
  ASSERT_TRUE(database.AddCertificateAuthority(key, "*.corp.test"));
  EXPECT_EQ(ReadTestFile(index), added);

  for (const HostKeyEntry& entry : database.ListAllEntries()) {
    EXPECT_TRUE(database.EntryHasKey(entry, key));
    EXPECT_TRUE(entry.host.name == "alias" || database.RemoveEntry(entry));
  }
  EXPECT_EQ(ReadTestFile(index), before);
  EXPECT_FALSE(std::filesystem::exists(folder / "server_192.0.2.7_22.pub"));
  EXPECT_TRUE(std::filesystem::exists(folder / "corp.test__0.pub"));
}

TEST_F(HostKeyDatabaseTest, HandsOutAnEntrysKey) {
  ASSERT_TRUE(database.AddEntry(pair->GetPublicKey(), SSH2, {"a", "", 22}));
  const HostKeyEntry entry = database.ListAllEntries().at(0);
  HostKeyDatabase::Fingerprints prints;
  ASSERT_TRUE(database.GetEntryFingerprints(entry, prints));
  EXPECT_EQ(prints.sha256Base64, pair->GetPublicKey().GetFingerprint(FingerprintType::SHA256,
                                                                     FingerprintEncoding::Base64));
  const TemporaryFolder target;
  const VUnicodeString path = VFileNameFromNative(target.GetPath());
  WriteTestFile(target / "a__22.pub", "old");
  EXPECT_EQ(database.ExportEntryKeyFile(entry, path.c_str(), /*overwrite=*/false), EEXIST);
  EXPECT_EQ(database.ExportEntryKeyFile(entry, path.c_str(), /*overwrite=*/true), 0);
  VString contents;
  ASSERT_TRUE(database.ReadEntryKeyFile(entry, contents));
  EXPECT_EQ(ReadTestFile(target / "a__22.pub"), contents.c_str());
}

}  // namespace
}  // namespace SSH2
