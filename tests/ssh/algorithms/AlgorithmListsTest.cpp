#include "ssh/algorithms/AlgorithmLists.h"

#include <gtest/gtest.h>

#include "ssh/algorithms/AlgorithmSupport.h"

using namespace SSH;

static const AlgorithmTables& kTables = SSH2::GetAlgorithmTables();

// The order is what every peer sees as our preference and what configurations are compared with.
TEST(AlgorithmTables, OfferEnabledAlgorithmsInOrder) {
  static const struct {
    VString names;
    const char* expected;
  } kCases[] = {
      {JoinEnabledNames(kTables.kex, kOnlyRecommended),
       "curve25519-sha256,ecdh-sha2-nistp521,ecdh-sha2-nistp384,ecdh-sha2-nistp256,"
       "diffie-hellman-group-exchange-sha256,diffie-hellman-group18-sha512,"
       "diffie-hellman-group17-sha512,diffie-hellman-group16-sha512,diffie-hellman-group15-sha512,"
       "diffie-hellman-group14-sha256,diffie-hellman-group14-sha1,"
       "diffie-hellman-group-exchange-sha1"},
      {JoinEnabledNames(kTables.cipher, kOnlyRecommended | kWithoutNone),
       "aes256-gcm@openssh.com,aes128-gcm@openssh.com,chacha20-poly1305@openssh.com,aes256-ctr,"
       "aes192-ctr,aes128-ctr,aes256-cbc,aes192-cbc,aes128-cbc,twofish-cbc"},
      {JoinEnabledNames(kTables.mac),
       "umac-128-etm@openssh.com,umac-64-etm@openssh.com,hmac-sha2-512-etm@openssh.com,"
       "hmac-sha2-256-etm@openssh.com,hmac-sha1-etm@openssh.com,umac-128@openssh.com,"
       "umac-64@openssh.com,hmac-sha2-512,hmac-sha2-256,hmac-sha1,hmac-md5,hmac-sha1-96,"
       "hmac-md5-96,none"},
      {JoinEnabledNames(kTables.compression), "zlib@openssh.com,zlib,none"},
      {JoinEnabledNames(kTables.authMethod), "publickey,keyboard-interactive,password,gssapi"},
      {JoinEnabledNames(kTables.hash), "sha1,sha224,sha256,sha384,sha512,md5"},
      {JoinEnabledNames(kTables.serverHostKey),
       "rsa-sha2-512,rsa-sha2-256,ecdsa-sha2-nistp256,ecdsa-sha2-nistp384,ecdsa-sha2-nistp521,"
       "ssh-ed25519,ssh-rsa,ssh-dss"},
      {JoinEnabledNames(kTables.serverUserKey, kWithoutSshRsa),
       "rsa-sha2-512,rsa-sha2-256,ecdsa-sha2-nistp256,ecdsa-sha2-nistp384,ecdsa-sha2-nistp521,"
       "ssh-ed25519,ssh-dss"},
      {JoinEnabledNames(kTables.clientHostKey),
       "rsa-sha2-512-cert-v01@openssh.com,rsa-sha2-256-cert-v01@openssh.com,rsa-sha2-512,"
       "rsa-sha2-256,ecdsa-sha2-nistp256-cert-v01@openssh.com,"
       "ecdsa-sha2-nistp384-cert-v01@openssh.com,ecdsa-sha2-nistp521-cert-v01@openssh.com,"
       "ecdsa-sha2-nistp256,ecdsa-sha2-nistp384,ecdsa-sha2-nistp521,"
       "ssh-ed25519-cert-v01@openssh.com,ssh-ed25519,null,ssh-rsa-cert-v01@openssh.com,ssh-rsa,"
       "ssh-dss-cert-v01@openssh.com,ssh-dss"},
      {JoinEnabledNames(SSH1::GetAlgorithmTables().cipher),
       "blowfish-cbc,3des-cbc,arcfour,des-cbc,none"},
  };
  for (const auto& test : kCases) EXPECT_EQ(test.names, test.expected);

  const VString display =
      JoinEnabledDisplayNames(kTables.compression, kWithoutNone, kWithWireNames);
  EXPECT_EQ(display, "zlib@openssh.com,zlib");
}

TEST(AlgorithmTables, TakeWhatStartUpAddsAndDisables) {
  SSH2::AddKexAlgorithm("gss-group14-sha256-x", "Kerberos");
  SSH2::SetHostKeyAvailability({L"ssh-dss", L"ssh-ed25519", L"SSH-RSA", L"bogus"});
  EXPECT_TRUE(JoinEnabledNames(kTables.kex, kOnlyRecommended).Right(21) == ",gss-group14-sha256-x");
  EXPECT_EQ(JoinEnabledNames(kTables.kex, kWithoutGssapi).find("gss-"), VString::npos);
  EXPECT_EQ(JoinEnabledNames(kTables.serverUserKey), "ssh-ed25519,ssh-dss");

  SSH2::ResetAlgorithmTables();
  EXPECT_EQ(JoinEnabledNames(kTables.kex).find("gss-"), VString::npos);
  EXPECT_EQ(IntersectAlgorithmList("ssh-rsa", kTables.serverUserKey), "ssh-rsa");
}

TEST(AlgorithmLists, IntersectKeepsTheConfiguredOrder) {
  static const struct {
    const char* list;
    const AlgorithmTable& table;
    SshRsa sshRsa;
    const char* expected;
  } kCases[] = {
      {"aes128-ctr,aes256-gcm@openssh.com,arcfour,bogus,,none", kTables.cipher, SshRsa::Allow,
       "aes128-ctr,aes256-gcm@openssh.com,none"},
      {"AES128-CTR, aes128-ctr", kTables.cipher, SshRsa::Allow, ""},
      {"", kTables.cipher, SshRsa::Allow, ""},
      {"ssh-rsa,rsa-sha2-512", kTables.serverHostKey, SshRsa::Drop, "rsa-sha2-512"},
      {"ssh-rsa,rsa-sha2-512", kTables.serverHostKey, SshRsa::Allow, "ssh-rsa,rsa-sha2-512"},
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(IntersectAlgorithmList(test.list, test.table, test.sshRsa), test.expected);
  }
}

TEST(AlgorithmLists, ValidateTakesNamesAsPeopleWriteThem) {
  static const struct {
    const char* list;
    const AlgorithmTable& table;
    bool isValid;
    const char* expected;
  } kCases[] = {
      {"AES-256-CTR [ aes256-ctr ],AES128-CTR", kTables.cipher, true, "aes256-ctr,aes128-ctr"},
      {"", kTables.cipher, true, ""},
      {"arcfour", kTables.cipher, false, ""},
      {"bogus,3DES,", kTables.cipher, false, "3des-cbc"},
      {"RSA", kTables.serverHostKey, true, "rsa-sha2-512"},
      {"crc32", kTables.hash, false, ""},
  };
  for (const auto& test : kCases) {
    VString names("before");
    EXPECT_EQ(ValidateAlgorithmList(test.list, names, test.table), test.isValid) << test.list;
    EXPECT_EQ(names, test.expected);
  }
}

TEST(AlgorithmLists, DescribeGivesNamesForPeople) {
  static constexpr struct {
    const char* list;
    int options;
    bool isKnown;
    const char* expected;
  } kCases[] = {
      {"aes256-ctr,foo", kWithWireNames | kKeepUnknown, true, "AES-256-CTR [ aes256-ctr ],foo"},
      {"aes256-ctr,foo", kWithWireNames, false, "AES-256-CTR [ aes256-ctr ]"},
      {"aes256-ctr,none", 0, true, "AES-256-CTR,None"},
      {"arcfour,none", kWithWireNames | kKeepUnknown, false, "None"},
  };
  for (const auto& test : kCases) {
    VString text;
    EXPECT_EQ(DescribeAlgorithmList(test.list, text, kTables.cipher, test.options), test.isKnown);
    EXPECT_EQ(text, test.expected);
  }
}

TEST(AlgorithmSupport, AnswersForItsProtocol) {
  using enum AlgorithmClass;
  const auto ssh1 = CreateAlgorithmSupport(1), ssh2 = CreateAlgorithmSupport(2);
  VString text;
  EXPECT_TRUE(ssh1->ValidateList(Cipher, "Blowfish", text));
  EXPECT_EQ(text, "blowfish-cbc");
  EXPECT_FALSE(ssh1->ValidateList(Cipher, "aes256-ctr", text));
  EXPECT_TRUE(ssh2->ValidateList(Cipher, "aes256-ctr", text));
  EXPECT_FALSE(ssh1->DescribeList(ServerHostKey, "ssh-rsa", text));
  EXPECT_TRUE(ssh1->DescribeList(ClientHostKey, "ssh-rsa", text));
  EXPECT_EQ(text, "RSA");
  EXPECT_EQ(ssh1->GetNames(Compression, kWithoutNone), "zlib");
  EXPECT_EQ(ssh1->GetDisplayNames(Mac), "32-bit CRC [ crc32 ]");
  EXPECT_EQ(ssh1->GetDisplayNames(AuthMethod), "Password,RSA,TIS");
}
