/*
 * Runs the PKCS#11 key store against a real SoftHSM provider, whose tokens a script makes once for
 * the whole suite in a temporary folder. A test opens a store by name, takes a key from it and
 * checks names, blobs, signatures or errors, often against files that the script left in that
 * folder. The tests share the provider's table of functions: some put their own functions there,
 * and the fixture restores the saved copy after each test. The library itself is initialised and
 * terminated around each test.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>

#include <set>

#include "CommonCrypto/ConfigString.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/system/SystemMessages.h"
#include "ssh/client/ClientMessages.h"
#include "ssh/client/X509Form.h"
#include "ssh/keys/KeyBytes.h"
#include "ssh/library/SSHLibrary.h"
#include "ssh/pkcs11/Pkcs11Messages.h"
#include "ssh/pkcs11/Pkcs11PrivateKey.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/TestClock.h"

using namespace SSH2;

namespace {

constexpr char kProvider[] = "/usr/lib/softhsm/libsofthsm2.so";
const SSHPacket::Bytes kData = AsBytes("to be signed");

// SoftHSM's list of functions is writable, so a test can put its own functions there.
cryptoki::Functions* provider;
// Copied before any test changes the table. TearDown restores from it, and a replacement calls the
// real function through it; being a global, it can be reached from a lambda without captures.
cryptoki::Functions original;

// With the tokens of make_tokens.sh.
class Pkcs11StoreTest : public testing::Test {
 protected:
  // The order matters: SOFTHSM2_CONF must name the new configuration before the provider is first
  // initialised. If the script fails, ASSERT_EQ leaves only this function, provider stays null,
  // and SetUp then fails each test. The library from dlopen is never closed, so the table stays
  // valid.
  static void SetUpTestSuite() {
    CarryMessages({kPkcs11Messages});
    folder_.emplace();
    // The / binds tighter than the +, so the last operand is the log's path with 2>&1 behind it,
    // and the script's errors land in the log too.
    const std::string make = MAKE_TOKENS " " + folder_->GetPath() + " >" + *folder_ / "log 2>&1";
    ASSERT_EQ(system(make.c_str()), 0) << ReadTestFile(*folder_ / "log");
    setenv("SOFTHSM2_CONF", (*folder_ / "softhsm2.conf").c_str(), 1);
    void* entry = dlsym(dlopen(kProvider, RTLD_LAZY), "C_GetFunctionList");
    reinterpret_cast<cryptoki::GetFunctionList*>(entry)(&provider);
    original = *provider;
  }
  static void TearDownTestSuite() { folder_.reset(); }
  void SetUp() override {
    ASSERT_TRUE(provider);
    InitializeSSHLibrary(/*fips=*/false, error_);
  }
  // Runs even when SetUp has failed, hence the check for null. The functions go back before the
  // library terminates, so that it winds down with the real ones.
  void TearDown() override {
    if (!provider) return;
    *provider = original;
    TerminateSSHLibrary();
  }

  // Joins the fields straight to the provider's path: "::SN=02" adds a filter, while ".none"
  // changes the path itself. On failure the pointer is empty and error_ says why.
  KeyStorePointer Open(const std::string& fields) {
    const VUnicodeString name((std::string("pkcs11::prov=") + kProvider + fields).c_str());
    return OpenKeyStore(name.c_str(), error_);
  }
  static std::string Read(const std::string& name) { return ReadTestFile(*folder_ / name); }

  // Checks with the key in NAME.pub, as a signature of the plain kind `verifyAs`. Answers the name
  // that the signature had.
  std::string SignAndVerify(PrivateKey& key, const std::string& name, const char* verifyAs) {
    // A signature is a string with its name, then the rest. The name is read off and the unread
    // remainder goes behind verifyAs unchanged, so that a signature named x509v3-sign-rsa can be
    // checked with a plain ssh-rsa key. signatureName points into signature and is therefore
    // copied on return.
    SSHPacket signature, renamed;
    EXPECT_TRUE(key.Sign(kData, signature)) << key.GetLastError().GetText();
    SSHPacket::Bytes signatureName;
    signature.GetStringInPlace(&signatureName);
    renamed.PutString(verifyAs);
    renamed.PutBytes(signature.GetUnread());
    const VUnicodeString path((*folder_ / name + ".pub").c_str());
    EXPECT_TRUE(OpenKeyStore(path.c_str(), error_)->GetKey()->Verify(kData, renamed.GetView()));
    return std::string(AsText(signatureName));
  }

  static inline std::optional<TemporaryFolder> folder_;
  VReportMessageParams error_;
};

TEST_F(Pkcs11StoreTest, WalksPastEmptyTokensAndCertificatesWithoutKeys) {
  const KeyStorePointer store = Open("::rawkey");
  ASSERT_TRUE(store) << error_.GetText();
  // A multiset, because several keys share an algorithm and the order of the tokens doesn't
  // matter: three of the six are ssh-rsa.
  std::multiset<VString> names;
  while (store->MoveNext()) names.insert(store->GetKey()->GetAlgorithmName());
  EXPECT_EQ(names, (std::multiset<VString>{"ssh-rsa", "ssh-rsa", "ssh-rsa", "ssh-dss",
                                           "ecdsa-sha2-nistp256", "ecdsa-sha2-nistp521"}));
  // Running off the end counts as ObjectNotFound, and then no key is current.
  EXPECT_EQ(store->GetLastError().GetMessageId(), msg::ObjectNotFound);
  EXPECT_FALSE(store->GetKey());
}

// The fields pick one key, and the flags pick its names. Serial numbers match in either case, as
// 81 ff 10 and 81 FF 10 show. The same kX509Sha256Name gives rsa a SHA-256 name but leaves bare
// with x509v3-ssh-rsa.
TEST_F(Pkcs11StoreTest, SignsUnderEveryName) {
  const struct {
    const char *key, *fields;
    uint32_t flags;
    const char *keyName, *signatureName, *verifyAs;
  } cases[] = {
      {"rsa", "::SN=81 ff 10::rawkey", 0, "ssh-rsa", "ssh-rsa", "ssh-rsa"},
      {"rsa", "::SN=81 FF 10", 0, "x509v3-sign-rsa", "x509v3-sign-rsa", "ssh-rsa"},
      {"rsa", "::SN=81 FF 10", kX509StandardNames, "x509v3-ssh-rsa", "ssh-rsa", "ssh-rsa"},
      {"rsa", "::SN=81 FF 10", kX509Sha256Name, "x509v3-rsa2048-sha256", "rsa2048-sha256",
       "rsa-sha2-256"},
      {"bare", "::SN=05", kX509Sha256Name, "x509v3-ssh-rsa", "ssh-rsa", "ssh-rsa"},
      {"dsa", "::SN=04", 0, "x509v3-sign-dss", "x509v3-sign-dss", "ssh-dss"},
      {"dsa", "::SN=04", kX509StandardNames, "x509v3-ssh-dss", "ssh-dss", "ssh-dss"},
      {"p256", "::SN=02", 0, "x509v3-ecdsa-sha2-nistp256", "ecdsa-sha2-nistp256",
       "ecdsa-sha2-nistp256"},
      {"p521", "::SN=03::rawkey", 0, "ecdsa-sha2-nistp521", "ecdsa-sha2-nistp521",
       "ecdsa-sha2-nistp521"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.keyName);
    KeyStorePointer store = Open(test.fields);
    ASSERT_TRUE(store) << error_.GetText();
    const auto key = store->GetPrivateKey(L"1234");
    ASSERT_TRUE(key) << store->GetLastError().GetText();
    EXPECT_FALSE(store->MoveNext());
    // The key has to go on working after its store is gone.
    store.Release();
    key->SetCompatibilityFlags(test.flags);
    EXPECT_EQ(key->GetAlgorithmName(), test.keyName);
    EXPECT_EQ(SignAndVerify(*key, test.key, test.verifyAs), test.signatureName);
  }
}

TEST_F(Pkcs11StoreTest, HashesForATokenThatCannot) {
  // Refuses every mechanism but Rsa, so the digest has to be made outside the token. The three
  // names below differ in their hash, and each signature must verify under its own name.
  provider->signInit = [](auto session, cryptoki::Mechanism* mechanism, auto key) {
    if (mechanism->type != cryptoki::MechanismType::Rsa) return cryptoki::kMechanismInvalid;
    return original.signInit(session, mechanism, key);
  };
  const auto key = Open("::SN=81 FF 10::rawkey")->GetPrivateKey(L"1234");
  for (const char* name : {"ssh-rsa", "rsa-sha2-256", "rsa-sha2-512"}) {
    key->SetSignatureAlgorithm(name);
    EXPECT_EQ(SignAndVerify(*key, "rsa", name), name);
  }
}

TEST_F(Pkcs11StoreTest, SendsEachCertificateOfTheChainOnce) {
  const struct {
    const char *fields, *name;
    std::vector<std::string> chain;
  } cases[] = {{"::SN=81 FF 10", "x509v3-ssh-rsa", {"rsa", "one", "two"}},
               {"::SN=04", "x509v3-ssh-dss", {"dsa"}}};
  for (const auto& test : cases) {
    const auto key = Open(test.fields)->GetKey();
    // Without flags the blob is the bare DER certificate. With kX509StandardNames it is the name,
    // a count, the key's own certificate followed by the rest of its chain, and a zero count of
    // OCSP responses. The count is 3 for rsa and 1 for dsa.
    SSHPacket bare, blob, expected;
    key->GetBlob(bare);
    EXPECT_EQ(AsText(bare.GetView()), Read(test.chain[0] + ".der"));
    key->SetCompatibilityFlags(kX509StandardNames);
    key->GetBlob(blob);
    expected.PutString(test.name);
    expected.PutUInt32(test.chain.size());
    for (const std::string& name : test.chain) expected.PutString(Read(name + ".der"));
    expected.PutUInt32(0);
    EXPECT_EQ(AsText(blob.GetView()), AsText(expected.GetView()));
  }
}

TEST_F(Pkcs11StoreTest, DescribesACertificate) {
  const auto key = Open("::SN=81 FF 10")->GetKey();
  auto& certificate = dynamic_cast<Pkcs11Certificate&>(*key);
  VUnicodeString text;
  EXPECT_TRUE(certificate.GetSubject(text));
  // The value with a comma is quoted, so that the comma doesn't seem to start another part.
  EXPECT_EQ(text, L"C=US, O=\"Unit A, Lab\", CN=ann");
  EXPECT_EQ(certificate.GetSubjectName()->GetDisplayName(), L"ann");
  EXPECT_TRUE(certificate.GetSerialNumberText(text, /*grouped=*/true));
  EXPECT_EQ(text, L"81FF 10");
  // The serial number with its lowest byte first, the reverse of the text 81FF 10. Serial and
  // issuer must both match: CN=two fails, and so do the first two bytes alone. The case of the
  // issuer's name doesn't count.
  const SSHPacket::Bytes serial = AsBytes("\x10\xff\x81");
  EXPECT_TRUE(certificate.MatchesIssuerAndSerial(serial, L"cn=ONE"));
  EXPECT_FALSE(certificate.MatchesIssuerAndSerial(serial, L"CN=two"));
  EXPECT_FALSE(certificate.MatchesIssuerAndSerial(serial.first(2), L"CN=one"));
  EXPECT_TRUE(certificate.MatchesIssuerAndSerialEncoded(
      serial, AsBytes("\x30\x0e\x31\x0c\x30\x0a\x06\x03\x55\x04\x03\x0c\x03one")));

  // Gets the expected text from openssl and date. Here show keeps what follows the = sign, and day
  // writes a date without leading zeros, such as 3/7/2030. The final echo ends the line, hence the
  // newline added to the actual text.
  const std::string describe = "cd " + folder_->GetPath() + R"( && {
      show() { openssl x509 -in rsa.pem -noout "$@" | cut -d= -f2; }
      day() { date -d "`show $1`" +%-m/%-d/%Y; }
      echo `show -fingerprint -sha256` `day -startdate` to `day -enddate`; } > described)";
  ASSERT_EQ(system(describe.c_str()), 0);
  EXPECT_TRUE(certificate.GetValidityText(text));
  EXPECT_EQ(key->GetFingerprint(FingerprintType::SHA256, FingerprintEncoding::Hexadecimal) + " " +
                VString(text) + "\n",
            Read("described").c_str());

  EXPECT_TRUE(certificate.IsInValidityPeriod());
  const TestClock longAgo(VTime(0));
  EXPECT_FALSE(certificate.IsInValidityPeriod());
}

TEST_F(Pkcs11StoreTest, SaysWhyItFails) {
  EXPECT_FALSE(Open("::SN=99"));
  EXPECT_EQ(error_.GetMessageId(), msg::TokenCertificateNotFound);
  EXPECT_FALSE(Open(".none"));
  EXPECT_EQ(error_.GetMessageId(), msg::LibraryNotLoaded);

  // Opening succeeds without a PIN; a wrong one shows only when the private key is fetched.
  const KeyStorePointer store = Open("");
  EXPECT_FALSE(store->GetPrivateKey(L"4321"));
  EXPECT_STREQ(store->GetLastError().GetTextTrimmed(),
               L"Internal Cryptoki (PKCS#11) error in file Pkcs11Private on line 486: "
               L"CKR_PIN_INCORRECT (0x000000A0)");
}

TEST_F(Pkcs11StoreTest, OnlyTheLastUserFinalisesTheProvider) {
  auto key = Open("::SN=02")->GetPrivateKey(L"1234");
  provider->getInfo = [](auto*) { return cryptoki::kGeneralError; };
  EXPECT_FALSE(Open(""));
  EXPECT_EQ(error_.GetMessageId(), msg::CryptokiCallFailed);
  // Still signs, so the failed opening hasn't finalised the provider that this key uses.
  SignAndVerify(*key, "p256", "ecdsa-sha2-nistp256");

  // With the key gone, the failing store is the only user, and its error is another one. The
  // question goes to original, as getInfo in the table is still the fake.
  key.reset();
  EXPECT_FALSE(Open(""));
  EXPECT_EQ(error_.GetMessageId(), msg::TokenStoreInaccessible);
  cryptoki::LibraryInfo info;
  EXPECT_STREQ(CkrErrorName(original.getInfo(&info)), "CKR_CRYPTOKI_NOT_INITIALIZED");
}

TEST_F(Pkcs11StoreTest, KeepsThePinUnderTheInstallationsKeys) {
  // A mount namespace of its own, made private before the tmpfs is mounted, keeps that mount from
  // spreading to the rest of the system. This needs root. Nothing here undoes it, so later tests
  // in the process run inside it too.
  ASSERT_EQ(unshare(CLONE_NEWNS), 0);
  ASSERT_EQ(mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr), 0);
  ASSERT_EQ(mount("none", "/usr/local/etc", "tmpfs", 0, nullptr), 0);
  WriteTestFile(VString(kConfigStringKeysPath).c_str(), std::string(64, 'k'));
  // SetUp initialised the library before the file of keys was written, so it is started afresh.
  TerminateSSHLibrary();
  InitializeSSHLibrary(/*fips=*/false, error_);

  const auto key = Open("")->GetPrivateKey(L"1234");
  ASSERT_TRUE(SetConfigStringKeys(kConfigStringKeysPath));  // as another program would
  EXPECT_EQ(DecipherConfigString(dynamic_cast<Pkcs11PrivateKey&>(*key).GetProtectedPassphrase()),
            L"1234");
}

}  // namespace
