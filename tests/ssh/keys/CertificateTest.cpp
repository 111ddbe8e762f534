#include "KeyTools.h"
#include "ssh/keys/OpenSSHCertificate.h"

using namespace SSH2;

class Certificate : public testing::Test {
 protected:
  void SetUp() override {
    Shell("cd " + folder_.GetPath() + "; ssh-keygen -q -N '' -t ed25519 -f ca" +
          "; ssh-keygen -q -N '' -t rsa -b 1024 -f rsa-ca; ssh-keygen -q -N '' -t ecdsa -f key");
  }

  std::unique_ptr<PublicKey> Sign(const std::string& options) {
    Shell("cd " + folder_.GetPath() + "; ssh-keygen -q -I id " + options + " key.pub 2>&1");
    return LoadPublicKey(folder_ / "key-cert.pub");
  }

  TemporaryFolder folder_;
};

TEST_F(Certificate, VouchesForItsHosts) {
  static constexpr struct {
    const char* options;
    uint32_t error;
  } kCases[] = {
      {"-s ca -h -n 'other,Host.example'", 0},
      {"-s rsa-ca -h -V -1h:+1h", 0},
      {"-s ca -h -n other", msg::HostKeyUnusable},
      {"-s ca -h -V -2h:-1h", msg::HostKeyUnusable},
      {"-s ca -h -V +1h:+2h", msg::HostKeyUnusable},
      {"-s ca -h -O critical:limit@example=1", msg::HostKeyUnusable},
      {"-s ca -n host.example", msg::HostKeyUnusable},  // a user's
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.options);
    const auto key = Sign(test.options);
    auto* certificate = dynamic_cast<OpenSSHCertificate*>(key.get());
    ASSERT_TRUE(certificate);
    EXPECT_EQ(certificate->IsValidForHost("host.example"), test.error == 0);
    EXPECT_EQ(certificate->GetLastError().GetMessageId(), test.error);
  }
}

TEST_F(Certificate, IsSignedByItsAuthority) {
  const auto key = Sign("-s ca -h -n host.example");
  SSHPacket blob;
  key->GetBlob(blob);
  const auto authority = LoadPublicKey(folder_ / "ca.pub");
  EXPECT_TRUE(static_cast<OpenSSHCertificate&>(*key).GetAuthority()->Equals(*authority));

  // The same certificate with another host's name.
  std::string forged(blob.GetView().begin(), blob.GetView().end());
  forged.replace(forged.find("host.example"), 4, "evil");
  VReportMessageParams error;
  const auto other = ReadPublicKey(AsBytes(forged), error);
  ASSERT_TRUE(other);
  EXPECT_FALSE(static_cast<OpenSSHCertificate&>(*other).IsValidForHost("evil.example"));
  EXPECT_EQ(other->GetLastError().GetMessageId(), msg::CertificateAuthorityFailed);
}

TEST_F(Certificate, StandsForItsKey) {
  Sign("-s ca -h");
  const std::wstring path(Wide(folder_ / "key").c_str()), certificatePath = path + L"-cert.pub";
  VReportMessageParams error;
  const auto store = OpenKeyStoreEx(path.c_str(), certificatePath.c_str(), error);
  ASSERT_TRUE(store);
  const auto certificate = store->GetKey();
  const auto plain = LoadPublicKey(folder_ / "key.pub");
  ASSERT_TRUE(certificate && plain);
  EXPECT_EQ(certificate->GetAlgorithmName(), "ecdsa-sha2-nistp256-cert-v01@openssh.com");
  EXPECT_TRUE(certificate->Equals(*plain));
  EXPECT_TRUE(plain->Equals(*certificate));
  EXPECT_EQ(certificate->Clone()->GetAlgorithmName(), "ecdsa-sha2-nistp256");
  EXPECT_EQ(certificate->GetFingerprint(FingerprintType::MD5, FingerprintEncoding::Hexadecimal),
            plain->GetFingerprint(FingerprintType::MD5, FingerprintEncoding::Hexadecimal));
  certificate->SetCertificateMode(false);
  EXPECT_EQ(certificate->GetAlgorithmName(), "ecdsa-sha2-nistp256");

  // A certificate of another key isn't used.
  const auto other = OpenKeyStoreEx(Wide(folder_ / "ca").c_str(), certificatePath.c_str(), error);
  ASSERT_TRUE(other);
  EXPECT_EQ(other->GetKey()->GetAlgorithmName(), "ssh-ed25519");
}
