/*
 * Checks whether the key of an X.509 certificate is accepted as the user's. Shell commands make
 * the certificate in the test's folder and leave its private key in `key` and its DER form in
 * `der`, which later commands read, so MakeCertificate must come first. A test then writes the
 * matching public key to the user's key folder, or a map file of user names and thumbprints, and
 * passes the DER bytes to Check.
 */
#include "server/users/CertificateKey.h"

#include "tests/server/users/KeyFolderFixture.h"

namespace {

class CertificateKeyTest : public KeyFolderTest {
 protected:
  // Runs the shell command in the test's folder, and returns what it prints.
  std::string Run(const std::string& command) {
    EXPECT_EQ(system(("cd " + root_.GetPath() + " && (" + command + ") >out 2>log").c_str()), 0);
    return ReadTestFile(root_ / "out");
  }
  std::string MakeCertificate(const std::string& kind = "ec -pkeyopt ec_paramgen_curve:P-384") {
    // `kind` comes last so that it can bring options of its own. tee both saves the certificate
    // and prints it for Run to return.
    return Run("openssl req -x509 -nodes -subj /CN=bob -keyout key -outform DER -newkey " + kind +
               " | tee der");
  }
  bool Check(const std::string& der, const std::string& map = "") {
    return CheckCertificateKey({reinterpret_cast<const uint8_t*>(der.data()), der.size()},
                               *session_, Wide(map));
  }
};

TEST_F(CertificateKeyTest, BelongsToTheUserWithItsKey) {
  // Writes the parameters that the kind "dsa:group" refers to.
  Run("openssl genpkey -genparam -algorithm DSA -pkeyopt pbits:1024 -pkeyopt qbits:160 -out group");
  const std::string publicLine =  // newer versions of ssh-keygen refuse DSA keys
      "openssl pkey -traditional -in key -out traditional && puttygen traditional -L";
  // Builds the SSH form by hand. The octal \13 is 11, the length of "ssh-ed25519", and \40 is 32,
  // the length of the raw key, which ends the DER form.
  const std::string ed25519Line =  // which have no traditional format
      "printf 'ssh-ed25519 '; (printf '\\0\\0\\0\\13ssh-ed25519\\0\\0\\0\\40'; "
      "openssl pkey -in key -pubout -outform DER | tail -c 32) | base64 -w0";
  for (const std::string kind :
       {"rsa:2048", "dsa:group", "ed25519", "ec -pkeyopt ec_paramgen_curve:P-256"}) {
    const std::string der = MakeCertificate(kind);
    EXPECT_FALSE(Check(der)) << kind;
    const std::string line = Run(kind == "ed25519" ? ed25519Line : publicLine);
    // A key tied to a command doesn't admit the certificate; the same line without the command
    // does.
    WriteKeyFile("key.pub", "command=\"backup\" " + line);
    EXPECT_FALSE(Check(der)) << kind;
    WriteKeyFile("key.pub", line);
    EXPECT_TRUE(Check(der)) << kind;
    EXPECT_FALSE(Check(der.substr(0, der.size() / 2)));
  }
}

TEST_F(CertificateKeyTest, WeakKeysOpenNothing) {
  const std::string der = MakeCertificate("rsa:2048 -pkeyopt rsa_keygen_pubexp:3");
  WriteKeyFile("key.pub", Run("ssh-keygen -y -f key"));
  EXPECT_FALSE(Check(der));
  config_->RejectRSAPublicKeysWithExponent3.SetValue(false);
  EXPECT_TRUE(Check(der));
  // One bit more than the key has.
  session_->config->PublicKeyTypeRSAMinimumBitSize.SetValue(2049);
  EXPECT_FALSE(Check(der));
}

// No key is stored, the situation in which Search offers to save one. That offer must not count as
// a match.
TEST_F(CertificateKeyTest, AutomaticKeySavingLetsNobodyIn) {
  config_->AllowAutomaticPublicKeySaving.SetValue(true);
  EXPECT_FALSE(Check(MakeCertificate()));
}

TEST_F(CertificateKeyTest, MapFile) {
  const std::string der = MakeCertificate(), map = root_ / "map";
  // Keeps what follows the "=" and drops the line end, so that more text can be added on the same
  // line.
  const std::string print =
      Run("openssl x509 -in der -noout -fingerprint -sha1 | cut -d= -f2 | tr -d '\\n'");
  const std::string bobs = "username bob thumbprint " + print;
  const struct {
    std::string text;
    bool isAccepted;
    const char* logged = "";
  } cases[] = {
      {"USERNAME\t\"Bob\"  Thumbprint " + print + " # his", true},
      {"username alice thumbprint " + print + "\n" + bobs, true},
      {"; first\n\n" + bobs + " more\n" + bobs + "; his", true, "Line 3 is invalid"},
      {"username \"alice b\" thumbprint " + print, false, "matched user alice b"},
      {bobs + "0", false, "No entry in"},
      {bobs + " # a; b", false, "Line 1 is invalid"},
  };
  // The map file doesn't exist yet, and the certificate is refused.
  EXPECT_FALSE(Check(der, map));
  for (const auto& [text, isAccepted, logged] : cases) {
    WriteTestFile(map, text);
    log_->texts.clear();
    EXPECT_EQ(Check(der, map), isAccepted) << text;
    std::string log;
    for (const std::string& line : log_->texts) log += line;
    EXPECT_NE(log.find(logged), log.npos) << log;
  }
}

}  // namespace
