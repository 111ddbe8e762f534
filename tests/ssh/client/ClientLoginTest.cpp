#include <gtest/gtest.h>

#include "ssh/client/ClientMessages.h"
#include "ssh/client/ClientPasswordCache.h"
#include "ssh/client/ICertificate.h"
#include "ssh/client/X509Form.h"
#include "ssh/keys/KeyBytes.h"
#include "ssh/keys/KeyFileMessages.h"
#include "ssh/keys/KeyStore.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/packet/UserauthMessages.h"
#include "tests/ssh/client/ScriptedLogin.h"
#include "tests/support/ChildProcess.h"

using namespace std::string_literals;

namespace SSH2 {
namespace {

using Ids = std::vector<uint32_t>;

std::string Strings(std::initializer_list<std::string> texts) {
  SSHPacket packet;
  for (const std::string& text : texts) packet.PutString(text);
  return std::string(AsText(packet.GetView()));
}

struct ClientLoginTest : testing::Test {
  ClientLoginTest() {
    CarryMessages({kSshMessages, kSshClientMessages, kKeyFileMessages});
    ClientPasswordCache::Open();
  }
  ~ClientLoginTest() override { ClearKeyStoreOpeners(); }

  void Say(char number, const std::string& fields = {}) { login.Receive(AsBytes(number + fields)); }
  void Refuse(const std::string& methods, bool isPartial = false) {
    Say(SSH_MSG_USERAUTH_FAILURE, Strings({methods}) + static_cast<char>(isPartial));
  }
  void Start(const std::string& methods) {
    login.Start();
    Refuse(methods);
  }
  bool HasSent(const std::string& text) const {
    return login.sent.find(Strings({text})) != text.npos;
  }

  ScriptedLogin login;
  ScriptedUser& user = *login.user;
};

TEST_F(ClientLoginTest, TriesMethodsInItsOwnOrderAndAPartlySuccessfulOneLast) {
  const std::string offered = "password,hostbased,keyboard-interactive";
  user.methods = "keyboard-interactive,publickey,password,password";
  Start(offered);
  EXPECT_TRUE(HasSent("keyboard-interactive"));
  Refuse(offered, /*isPartial=*/true);
  EXPECT_TRUE(HasSent("password"));
  EXPECT_EQ(login.padding, 32 - strlen("typed"));  // hides the length
  Refuse(offered);
  EXPECT_TRUE(HasSent("keyboard-interactive"));
  Refuse(offered);
  EXPECT_EQ(user.failures, (Ids{msg::PasswordLoginFailed, msg::InteractiveLoginFailed}));
  EXPECT_EQ(login.end, DisconnectReason::NoMoreAuthMethods);
}

TEST_F(ClientLoginTest, ChangesAPasswordAndRemembersTheNewOne) {
  user.usesCache = true;
  Start("password");
  Say(SSH_MSG_USERAUTH_PASSWD_CHANGEREQ, Strings({"\33[2Jexpired\n"}));
  EXPECT_EQ(user.shown, L" [2Jexpired\n");
  EXPECT_TRUE(login.sent.ends_with("\1" + Strings({"typed", "new"})));
  Refuse("password", /*isPartial=*/true);

  EXPECT_TRUE(login.sent.ends_with('\0' + Strings({"new"})));
  Refuse("password");
  VUnicodeString secret;
  EXPECT_FALSE(ClientPasswordCache::Lookup(L"", L"ann", secret));
}

TEST_F(ClientLoginTest, RemembersAnInteractiveAnswerUntilItIsRefused) {
  user.usesCache = true;
  const std::string question = Strings({"", "", ""}) + "\0\0\0\1"s + Strings({"Code"}) + '\0';
  Start("keyboard-interactive");
  Say(SSH_MSG_USERAUTH_INFO_REQUEST, question);
  Refuse("keyboard-interactive", /*isPartial=*/true);
  VUnicodeString secret;
  EXPECT_TRUE(ClientPasswordCache::Lookup(L"host", L"ann", secret) && secret == L"typed");
  Say(SSH_MSG_USERAUTH_INFO_REQUEST, question);
  Refuse("keyboard-interactive");
  EXPECT_FALSE(ClientPasswordCache::Lookup(L"host", L"ann", secret));
}

TEST_F(ClientLoginTest, AnswersNoPromptsAndEndsAtMissingOnes) {
  Start("keyboard-interactive");
  Say(SSH_MSG_USERAUTH_INFO_REQUEST, Strings({"a\33", "", ""}) + "\0\0\0\0"s);
  EXPECT_EQ(login.sent, char(SSH_MSG_USERAUTH_INFO_RESPONSE) + "\0\0\0\0"s);
  Say(SSH_MSG_USERAUTH_INFO_REQUEST,
      Strings({"b", "", ""}) + "\0\0\0\2"s + Strings({"one"}) + '\0');
  EXPECT_EQ(user.shown, L"a ");
  EXPECT_EQ(login.end, DisconnectReason::ProtocolError);
}

TEST_F(ClientLoginTest, TheCacheIsSharedWithChildrenAndEvictsNothing) {
  using namespace ClientPasswordCache;
  EXPECT_EQ(RunInChild([] { return Store(L"Host", L"ann", L"one"); }), 0);
  VUnicodeString secret;
  EXPECT_FALSE(Lookup(L"host", L"Ann", secret));
  EXPECT_TRUE(Lookup(L"HOST", L"ann", secret) && secret == L"one");
  EXPECT_FALSE(Store(std::wstring(256, 'h').c_str(), L"ann", L"x"));
  for (int i = 1; i <= 32; ++i) EXPECT_EQ(Store(std::to_wstring(i).c_str(), L"ann", L"x"), i < 32);
  EXPECT_TRUE(Store(L"host", L"ann", L"two") && Lookup(L"host", L"ann", secret) &&
              secret == L"two");
}

// An expired certificate on a token, whose signature is the name of its hash.
struct TokenCertificate final : PublicKey, ICertificate {
  VString GetAlgorithmName() const override {
    if (GetCompatibilityFlags() & kX509Sha256Name) return "x509v3-rsa2048-sha256";
    return GetCompatibilityFlags() & kX509StandardNames ? "x509v3-ssh-rsa" : "x509v3-sign-rsa";
  }
  void GetBlob(SSHPacket& out) const override { out.PutBytes(AsBytes("blob")); }
  std::unique_ptr<PublicKey> Clone() const override { return {}; }
  bool ImportBlob(SSHPacket&) override { return false; }
  int GetBitSize() const override { return 0; }
  bool Verify(SSHPacket::Bytes, SSHPacket::Bytes) override { return false; }
  bool GetSubject(VUnicodeString&) override { return true; }
  bool GetIssuer(VUnicodeString&) override { return true; }
  bool GetSerialNumber(VUnicodeString&) override { return true; }
  bool IsInValidityPeriod() override { return false; }
};

struct TokenKey final : PrivateKey {
  bool Sign(SSHPacket::Bytes, SSHPacket& out) override {
    out.PutString(GetCompatibilityFlags() & kX509Sha1Signatures ? "sha1" : "md5");
    return true;
  }
  VString GetAlgorithmName() const override { return {}; }
  std::unique_ptr<PrivateKey> Clone() const override { return {}; }
  bool Generate(int, const Progress&) override { return false; }
  const PublicKey& GetPublicKey() const override { abort(); }
  bool ImportOpenSSHPrivate(SSHPacket&) override { return false; }
  void ExportOpenSSHPrivate(SSHPacket&) const override {}
};

struct Token final : KeyStore {
  static KeyStorePointer Open(const wchar_t*, KeyStoreOptions, VReportMessageParams&) {
    return MakeObject<Token>();
  }
  bool MoveNext() override { return true; }
  std::unique_ptr<PublicKey> GetKey() override { return std::make_unique<TokenCertificate>(); }
  std::unique_ptr<PrivateKey> GetPrivateKey(const wchar_t*) override {
    return std::make_unique<TokenKey>();
  }
};

TEST_F(ClientLoginTest, TriesTheFormsOfAnX509KeyFromTheNewestOn) {
  RegisterKeyStoreOpener(Token::Open);
  Start("publickey");
  for (const char* name : {"x509v3-rsa2048-sha256", "x509v3-ssh-rsa"}) {
    EXPECT_TRUE(HasSent(name)) << name;
    Refuse("publickey");
  }
  Say(SSH_MSG_USERAUTH_PK_OK, Strings({"x509v3-sign-rsa", "blob"}));
  for (const char* hash : {"sha1", "md5"}) {
    EXPECT_TRUE(HasSent("x509v3-sign-rsa") && HasSent(hash)) << hash;
    Refuse("publickey");
  }
  EXPECT_EQ(user.failures.front(), msg::IdentityCertificateOutOfDate);
  EXPECT_EQ(user.failures.back(), msg::NoSignatureAccepted);
}

TEST_F(ClientLoginTest, SignsNothingForAnotherKey) {
  RegisterKeyStoreOpener(Token::Open);
  Start("publickey");
  Say(SSH_MSG_USERAUTH_PK_OK, Strings({"x509v3-rsa2048-sha256", "other"}));
  EXPECT_TRUE(login.sent.ends_with("blob"));
  EXPECT_EQ(user.failures.back(), msg::ServerNamedOtherKey);
}

}  // namespace
}  // namespace SSH2
