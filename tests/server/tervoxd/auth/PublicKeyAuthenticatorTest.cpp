#include <sys/stat.h>

#include "server/users/PublicKeyFolder.h"
#include "ssh/keys/KeyBytes.h"
#include "ssh/keys/KeyFileFormats.h"
#include "ssh/keys/PrivateKey.h"
#include "ssh/keys/RSAPublicKey.h"
#include "tests/server/tervoxd/auth/LoginFixture.h"

namespace {

using SSH2::SSHPacket;
using KeyPointer = std::unique_ptr<SSH2::PrivateKey>;

KeyPointer MakeKey(const char* algorithm, int bits = 0) {
  KeyPointer key = SSH2::CreatePrivateKey(algorithm);
  EXPECT_TRUE(key->Generate(bits));
  return key;
}

SSH2::SSHPacketPointer MakeOffer(const char* user, const char* algorithm,
                                 const SSH2::PublicKey& key, bool isSigned) {
  SSHPacket blob;
  key.GetBlob(blob);
  auto request = LoginClient::MakeRequest(user, "publickey");
  request->PutBoolean(isSigned);
  request->PutString(algorithm);
  request->PutPacket(blob);
  return request;
}

std::string Ask(LoginClient& client, const char* algorithm, const SSH2::PublicKey& key) {
  return client.Send(MakeOffer("bob", algorithm, key, /*isSigned=*/false));
}

std::string AskAnew(const char* algorithm, const SSH2::PublicKey& key) {
  LoginClient client;
  return Ask(client, algorithm, key);
}

struct Signing {
  const char* user = "bob";
  const char* signedUser = "bob";
  const char* algorithm = nullptr;  // null for the announced one
  bool withLength = true;           // of the session's identifier
};

std::string Prove(LoginClient& client, const char* algorithm, SSH2::PrivateKey& key,
                  const Signing& how = {}) {
  const SSH2::PublicKey& publicKey = key.GetPublicKey();
  SSHPacket data, signature;
  if (how.withLength) {
    data.PutString(client.GetSessionId());
  } else {
    data.PutBytes(client.GetSessionId());
  }
  data.PutBytes(MakeOffer(how.signedUser, algorithm, publicKey, true)->GetView());
  key.SetSignatureAlgorithm(how.algorithm ? how.algorithm : algorithm);
  EXPECT_TRUE(key.Sign(data.GetView(), signature));
  const auto request = MakeOffer(how.user, algorithm, publicKey, true);
  request->PutPacket(signature);
  return client.Send(request);
}

constexpr char kSuccess[] = "success, compression";
constexpr char kNotCounted[] = "failure [publickey,password]";
constexpr char kCounted[] = "disconnect 14 Maximum authentication retries for user bob exceeded.";

class PublicKeyAuthenticatorTest : public LoginTest {
 protected:
  PublicKeyAuthenticatorTest() {
    Allow(*config, {L"publickey", L"password"});
    config->PublicKeyFolder.SetValue(VFileNameFromNative(keys));
    config->MaximumAuthenticationRetries.SetValue(1);
  }
  void Store(const SSH2::PrivateKey& key) {
    std::filesystem::create_directory(keys);
    const VUnicodeString path = VFileNameFromNative(keys + "/" + std::to_string(++stored) + ".pub");
    const auto file =
        SSH2::CreateKeyFileByFormat(SSH2::KeyFileFormat::StandardPublic, path.c_str());
    ASSERT_TRUE(file->SavePublicKey(key.GetPublicKey()));
  }

  const std::string keys = folder / "keys";
  int stored = 0;
};

TEST_F(PublicKeyAuthenticatorTest, AcceptsStoredKeys) {
  const std::pair<const char*, std::vector<const char*>> kinds[] = {
      {"ssh-ed25519", {"ssh-ed25519"}},
      {"ecdsa-sha2-nistp256", {"ecdsa-sha2-nistp256"}},
      {"ssh-rsa", {"ssh-rsa", "rsa-sha2-256", "rsa-sha2-512"}},
  };
  for (const auto& [kind, algorithms] : kinds) {
    const KeyPointer key = MakeKey(kind, kind == std::string("ssh-rsa") ? 1024 : 0);
    EXPECT_EQ(AskAnew(algorithms[0], key->GetPublicKey()), kNotCounted);
    Store(*key);
    for (const char* const algorithm : algorithms) {
      LoginClient client;
      EXPECT_EQ(Ask(client, algorithm, key->GetPublicKey()), std::string("good ") + algorithm);
      // The answer repeats the algorithm and the key of the request.
      SSHPacket expected;
      expected.PutByte(SSH2::SSH_MSG_USERAUTH_PK_OK);
      expected.PutString(algorithm);
      SSHPacket blob;
      key->GetPublicKey().GetBlob(blob);
      expected.PutPacket(blob);
      EXPECT_EQ(client.lastMessage, SSH2::AsText(expected.GetView()));
      EXPECT_EQ(Prove(client, algorithm, *key), kSuccess);
    }
  }
}

TEST_F(PublicKeyAuthenticatorTest, WantsAProofForThisLogin) {
  const KeyPointer key = MakeKey("ssh-ed25519"), other = MakeKey("ssh-ed25519");
  Store(*key);
  const struct {
    SSH2::PrivateKey& key;
    Signing how;
    const char* answer;
  } cases[] = {
      {*key, {}, kSuccess},
      {*key, {.withLength = false}, kSuccess},
      {*key, {.signedUser = "ann"}, kCounted},
      {*other, {}, kCounted},
  };
  for (const auto& c : cases) {
    LoginClient client;
    EXPECT_EQ(Prove(client, "ssh-ed25519", c.key, c.how), c.answer);
  }
  LoginClient client, stranger;
  EXPECT_EQ(client.Send(MakeOffer("bob", "ssh-ed25519", key->GetPublicKey(), true)), kCounted);
  stranger.user.isKnown = false;
  EXPECT_EQ(Ask(stranger, "ssh-ed25519", key->GetPublicKey()), kNotCounted);
}

TEST_F(PublicKeyAuthenticatorTest, HoldsSignaturesToTheAllowedAlgorithms) {
  const KeyPointer key = MakeKey("ssh-rsa", 1024);
  Store(*key);
  const struct {
    const wchar_t* listed;
    bool allowsSha1;
    const char *announced, *used;
    const char *question, *proof;
  } cases[] = {
      {L"ssh-rsa,rsa-sha2-256", true, "rsa-sha2-256", "ssh-rsa", "good rsa-sha2-256", kSuccess},
      {L"ssh-rsa,rsa-sha2-256", false, "rsa-sha2-256", "ssh-rsa", "good rsa-sha2-256", kCounted},
      {L"ssh-rsa,rsa-sha2-256", false, "ssh-rsa", "ssh-rsa", kNotCounted, kCounted},
      {L"rsa-sha2-256", true, "rsa-sha2-256", "ssh-rsa", "good rsa-sha2-256", kCounted},
      {L"rsa-sha2-256", true, "rsa-sha2-256", "rsa-sha2-512", "good rsa-sha2-256", kCounted},
      {L"rsa-sha2-256", true, "ssh-rsa", "ssh-rsa", kNotCounted, kCounted},
      {L"ssh-rsa,rsa-sha2-256", true, "ssh-rsa", "rsa-sha2-256", "good ssh-rsa", kCounted},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.announced) + " " + c.used);
    config->PublicKeyAlgorithms.SetValue(c.listed);
    config->AllowSHA1AlgorithmsForRSAKeys.SetValue(c.allowsSha1);
    LoginClient asking, proving;
    EXPECT_EQ(Ask(asking, c.announced, key->GetPublicKey()), c.question);
    EXPECT_EQ(Prove(proving, c.announced, *key, {.algorithm = c.used}), c.proof);
  }
}

// A user's own configuration comes into force only once the signature has been checked.
TEST_F(PublicKeyAuthenticatorTest, HoldsUsersToTheirOwnAlgorithms) {
  const KeyPointer key = MakeKey("ssh-rsa", 1024);
  Store(*key);
  const struct {
    const char* settings;
    const char *announced, *used, *proof;
  } cases[] = {
      {"", "rsa-sha2-256", "ssh-rsa", kSuccess},
      {"PublicKeyAlgorithms rsa-sha2-256", "rsa-sha2-256", "rsa-sha2-256", kSuccess},
      {"PublicKeyAlgorithms rsa-sha2-256", "rsa-sha2-256", "ssh-rsa", kCounted},
      {"PublicKeyAlgorithms ssh-ed25519", "rsa-sha2-256", "rsa-sha2-256", kCounted},
      {"PublicKeyTypeRSAMinimumBitSize 1025", "rsa-sha2-256", "rsa-sha2-256", kCounted},
      {"AllowSHA1AlgorithmsForRSAKeys no", "rsa-sha2-256", "rsa-sha2-256", kSuccess},
      {"AllowSHA1AlgorithmsForRSAKeys no", "ssh-rsa", "ssh-rsa", kCounted},
      {"AllowSHA1AlgorithmsForRSAKeys no", "rsa-sha2-256", "ssh-rsa", kCounted},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.settings) + " " + c.announced + " " + c.used);
    WriteTestFile(folder / "sub", std::string(c.settings) + "\n");
    LoginClient client;
    client.session->userConfig = std::make_shared<KovelConfig>(*config);
    VReportMessageParams error;
    ASSERT_TRUE(client.session->userConfig->ApplySubconfiguration(
        ConfigText::Read(VUnicodeString((folder / "sub").c_str())), error));
    EXPECT_EQ(Prove(client, c.announced, *key, {.algorithm = c.used}), c.proof);
  }
}

TEST_F(PublicKeyAuthenticatorTest, RefusesWeakAndBrokenKeys) {
  const KeyPointer key = MakeKey("ssh-rsa", 1024);
  Store(*key);
  SSH2::RSAPublicKey withThree(static_cast<const SSH2::RSAPublicKey&>(key->GetPublicKey()));
  ASSERT_TRUE(withThree.SetNumbers(withThree.GetModulus(), 3));
  // Agents offer all their keys, so a refused offer doesn't count as a failed log-in.
  EXPECT_EQ(AskAnew("ssh-rsa", withThree), kNotCounted);
  EXPECT_EQ(AskAnew("ssh-ed25519", key->GetPublicKey()), kNotCounted);
  config->PublicKeyTypeRSAMinimumBitSize.SetValue(1025);
  EXPECT_EQ(AskAnew("ssh-rsa", key->GetPublicKey()), kNotCounted);
  LoginClient client;
  EXPECT_EQ(client.Request("bob", "publickey"), kCounted);
}

// The first key of a user is saved if the user also gives the password.
TEST_F(PublicKeyAuthenticatorTest, SavesAFirstKeyOncePasswordAndKeyAreProved) {
  config->AllowAutomaticPublicKeySaving.SetValue(true);
  const KeyPointer key = MakeKey("ssh-ed25519"), other = MakeKey("ssh-ed25519");
  const auto offer = [&](LoginClient& client, SSH2::PrivateKey& offered) {
    EXPECT_EQ(Ask(client, "ssh-ed25519", offered.GetPublicKey()), "good ssh-ed25519");
    return Prove(client, "ssh-ed25519", offered);
  };

  LoginClient leaving;  // another user's password doesn't save it
  EXPECT_EQ(offer(leaving, *key), "failure [password] partial");
  EXPECT_EQ(leaving.LogInByPassword("ann", "secret"), kSuccess);
  EXPECT_FALSE(std::filesystem::exists(keys));

  LoginClient unable;
  EXPECT_EQ(offer(unable, *key), "failure [password] partial");
  WriteTestFile(keys, "in the way");
  EXPECT_EQ(unable.LogInByPassword("bob", "secret"), "failure [] partial");
  std::filesystem::remove(keys);

  LoginClient first, sameTime;
  EXPECT_EQ(offer(first, *key), "failure [password] partial");
  EXPECT_EQ(offer(sameTime, *key), "failure [password] partial");
  EXPECT_EQ(first.LogInByPassword("bob", "secret"), kSuccess);
  EXPECT_EQ(sameTime.LogInByPassword("bob", "secret"), kSuccess);
  LoginClient client, late;
  EXPECT_EQ(offer(client, *key), kSuccess);
  EXPECT_EQ(Ask(late, "ssh-ed25519", other->GetPublicKey()), kNotCounted);

  // A key file that other users could change doesn't count, and is replaced.
  const std::string path = keys + "/" + VWideToLocale(GetKeyFileName(key->GetPublicKey()));
  ASSERT_EQ(chmod(path.c_str(), 0664), 0);
  LoginClient again;
  EXPECT_EQ(offer(again, *key), "failure [password] partial");
  EXPECT_EQ(again.LogInByPassword("bob", "secret"), kSuccess);
  LoginClient proved;
  EXPECT_EQ(offer(proved, *key), kSuccess);

  std::filesystem::remove_all(keys);
  config->AuthenticationsRequired.SetValue({L"publickey"});
  LoginClient passwordFirst;
  EXPECT_EQ(passwordFirst.LogInByPassword("bob", "secret"), "failure [publickey] partial");
  EXPECT_EQ(offer(passwordFirst, *other), kSuccess);
  EXPECT_TRUE(std::filesystem::exists(keys));
}

TEST_F(PublicKeyAuthenticatorTest, SavesNoKeyWherePasswordsAreBarred) {
  config->AllowAutomaticPublicKeySaving.SetValue(true);
  const KeyPointer key = MakeKey("ssh-ed25519");
  LoginClient barred;  // by the user's own configuration
  barred.session->userConfig = std::make_shared<KovelConfig>();
  Allow(*barred.session->userConfig, {L"publickey"});
  EXPECT_EQ(Prove(barred, "ssh-ed25519", *key), kCounted);
  Allow(*config, {L"publickey"});
  LoginClient client;
  EXPECT_EQ(Ask(client, "ssh-ed25519", key->GetPublicKey()), "failure [publickey]");
}

}  // namespace
