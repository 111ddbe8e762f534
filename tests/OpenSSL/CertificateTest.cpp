/*
 * Checks how certificates are loaded, described, created and saved, with the openssl command as
 * the independent other side. Each test works in its own temporary folder: Make() and Run() have
 * openssl write files that the library loads, and Run() also has openssl judge what the library
 * saved. The calls of a test share result_ and warning_, so these have to be looked at before the
 * next call.
 */
#include <gtest/gtest.h>

#include "Library/VUtils/objects/VBasicBuffer.h"
#include "OpenSSL/SelfSignedCertificate.h"
#include "OpenSSL/TlsMessages.h"
#include "tests/support/TemporaryFolder.h"

namespace {

class CertificateTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { CarryMessages({kTlsMessages}); }

  // Whether the shell command succeeds in the test's folder.
  bool Run(const std::string& command) {
    // The parentheses make the redirection hold for a whole chain of commands, not just for its
    // last one. The log is begun anew with each call.
    return system(("cd " + folder_.GetPath() + " && (" + command + ") >log 2>&1").c_str()) == 0;
  }
  void Make(const std::string& name, const std::string& serial = "1") {
    // The name goes into the command unquoted, so it has to be a plain word. A failure ends only
    // this method, as ASSERT_TRUE returns from the function it stands in.
    ASSERT_TRUE(Run(
        "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=" + name +
        " -set_serial " + serial + " -keyout " + name + ".key -out " + name + ".pem"));
  }
  VUnicodeString Path(const std::string& name) { return VUnicodeString((folder_ / name).c_str()); }
  CertificatePointer Load(const std::string& name, const wchar_t* password = L"") {
    return LoadCertificateFromFile(Path(name), password, result_, warning_);
  }
  static CertificateDetails Describe(const CertificatePointer& certificate,
                                     SerialNumberForm form = SerialNumberForm::Colons) {
    CertificateDetails details;
    // A null certificate fails here without being used, and the caller then compares empty
    // details.
    EXPECT_TRUE(certificate && certificate->GetDetails(details, form));
    return details;
  }

  TemporaryFolder folder_;
  VReportMessageParams result_, warning_;
};

TEST_F(CertificateTest, LoadsNewAndLegacyFiles) {
  Make("a");
  // With -legacy openssl writes the file with its older algorithms. Each round replaces a.p12, and
  // the last one is used again below without its password.
  for (const std::string options : {"", "-legacy"}) {
    ASSERT_TRUE(
        Run("openssl pkcs12 -export -in a.pem -inkey a.key -name Friend -out a.p12 "
            "-passout pass:secret " +
            options));
    EXPECT_EQ(Describe(Load("a.p12", L"secret")).displayName, L"Friend") << options;
    EXPECT_EQ(result_, msg::CertificateLoaded);
    EXPECT_FALSE(Load("a.p12", L"wrong"));
  }
  ASSERT_TRUE(Run("openssl pkcs12 -export -nokeys -in a.pem -out keyless.p12 -passout pass:"));
  const std::pair<const char*, const wchar_t*> refused[] = {
      {"missing.p12", L"No such file"},
      {"a.pem", L"no PKCS #12 file"},
      {"a.p12", L"has a password"},
      {"keyless.p12", L"not valid for use with SSL"},
  };
  // Load() passes its default password here. That fits keyless.p12, which therefore fails for want
  // of a key and not for its password.
  for (const auto& [name, cause] : refused) {
    EXPECT_FALSE(Load(name)) << name;
    EXPECT_EQ(result_, msg::CertificateNotLoaded);
    EXPECT_NE(std::wstring(result_.GetText()).find(cause), std::wstring::npos) << name;
  }
  EXPECT_FALSE(CheckCertificateFile(Path("a.pem"), L"", result_));
  EXPECT_EQ(result_, msg::CertificateFileInvalid);
}

TEST_F(CertificateTest, SupplementalFileReplacesTheCertificate) {
  Make("a");
  Make("other");
  // Only a.PFX is passed to Load(), so a.cer has to be found by its name. Both certificates belong
  // to a.key, and the common name tells which one was taken.
  const std::string pack = "openssl pkcs12 -export -inkey a.key -out a.PFX -passout pass: -in ";
  ASSERT_TRUE(Run(pack + "a.pem && openssl req -x509 -key a.key -subj /CN=issued -outform DER "
                         "-out a.cer"));
  EXPECT_EQ(Describe(Load("a.PFX")).commonName, L"issued");
  EXPECT_EQ(result_, msg::CertificateAndSupplementLoaded);
  EXPECT_EQ(warning_, 0u);

  // The supplement also replaces a newer certificate, as CAs may date theirs back.
  ASSERT_TRUE(
      Run("touch index && echo 01 >serial && "
          "printf '[ca]\ndefault_ca=c\n[c]\ndatabase=index\nserial=serial\nnew_certs_dir=.\n"
          "default_md=sha256\npolicy=p\n[p]\ncommonName=supplied\n' >ca.conf && "
          "openssl req -new -key a.key -subj /CN=renewed -out a.csr && "
          "openssl ca -batch -config ca.conf -selfsign -keyfile a.key -in a.csr -out renewed.pem "
          "-startdate 20900101000000Z -enddate 20910101000000Z -notext && " +
          pack + "renewed.pem"));
  // The certificate in a.PFX now starts in 2090 and a.cer in the present, yet a.cer is still the
  // one taken.
  EXPECT_EQ(Describe(Load("a.PFX")).commonName, L"issued");
  EXPECT_EQ(warning_, 0u);

  // This supplement belongs to another key, so the load keeps the certificate 'a' and only warns.
  // As a.cer still lies there, the test also shows that a.crt comes first and that no second
  // supplement is tried.
  ASSERT_TRUE(Run("cp other.pem a.crt && " + pack + "a.pem"));
  EXPECT_EQ(Describe(Load("a.PFX")).commonName, L"a");
  EXPECT_EQ(warning_, msg::SupplementNotUsed);

  // Here the supplement's name is the whole file name with .crt behind it. Unlike a foreign
  // certificate, one that can't be read fails the load.
  ASSERT_TRUE(Run("cp a.PFX a.bin && echo nonsense > a.bin.crt"));
  EXPECT_FALSE(Load("a.bin"));
  EXPECT_NE(VUnicodeString(result_.GetText()).Find(L"  DER Error: error:"), -1);
}

TEST_F(CertificateTest, SerialNumbers) {
  const struct {
    const char* serial;
    // The form with colons keeps the sign and small letters. Groups has capitals in blocks of four
    // digits and drops the sign, so -255 gives '-ff' and 'FF'.
    const wchar_t *colons, *groups;
  } cases[] = {{"0", L"00", L"00"}, {"0xab01cd", L"ab:01:cd", L"AB01 CD"}, {"-255", L"-ff", L"FF"}};
  for (const auto& [serial, colons, groups] : cases) {
    Make("a", serial);
    ASSERT_TRUE(Run("openssl x509 -in a.pem -outform DER -out a.der"));
    const std::string der = ReadTestFile(folder_ / "a.der");
    const std::span bytes(reinterpret_cast<const uint8_t*>(der.data()), der.size());
    const CertificatePointer certificate = CreateCertificateFromDer(bytes);
    EXPECT_EQ(Describe(certificate).serialNumber, colons);
    EXPECT_EQ(Describe(certificate, SerialNumberForm::Groups).serialNumber, groups);
    VBasicBuffer again(0);
    ASSERT_TRUE(certificate->GetDer(again));
    EXPECT_EQ(std::string(static_cast<char*>(again.GetData()), again.GetDataLength()), der);
    // One byte short, the data no longer fills the length that its outer DER header states.
    EXPECT_FALSE(CreateCertificateFromDer(bytes.first(bytes.size() - 1)));
  }
}

TEST_F(CertificateTest, MakesAndSavesCertificateAndRequest) {
  CertificateOrder order;
  order.name.commonName = L"J\u00f6rg";
  order.name.country = L"DE";
  // These seconds since 1970 end at midnight UTC on 1 January 2100, which validTo has to show
  // below.
  order.expiry = VTimeToFileTime(4102444800);
  order.usage = CertificateUsage::Client;
  order.withRequest = true;
  order.keyBits = 2048;
  const CertificatePointer made = CreateSelfSignedCertificate(order, result_);
  ASSERT_TRUE(made && made->Save(Path("made.p12"), result_));
  // The file holds the private key, so only its owner may read it. The certificate signed itself
  // and thus serves as its own CA.
  EXPECT_TRUE(
      Run("test $(stat -c %a made.p12) = 600 && "
          "openssl req -in made.csr -verify -noout 2>&1 | grep 'verify OK' && "
          "openssl pkcs12 -in made.p12 -passin pass: -nokeys -out made.pem && "
          "openssl verify -purpose sslclient -CAfile made.pem made.pem && "
          "openssl req -in made.csr -outform DER -out request.der"));

  const CertificatePointer loaded = Load("made.p12");
  const CertificateDetails details = Describe(loaded);
  EXPECT_EQ(details.issuerCommonName, order.name.commonName);
  EXPECT_EQ(details.validTo, L"Jan  1 00:00:00 2100 GMT");
  // openssl prints colons between the bytes, so the thumbprint needs them too, while -i lets the
  // case differ.
  EXPECT_TRUE(Run("openssl x509 -in made.pem -noout -fingerprint -sha1 | grep -i =" +
                  std::string(VString(details.thumbprint)) + "$"));
  VFileTime expiry = 0;
  EXPECT_TRUE(loaded->IsSameCertificate(*made) && loaded->GetExpiryTime(expiry));
  EXPECT_EQ(expiry, order.expiry);
  EXPECT_TRUE(loaded->HasExtendedKeyUsage(CertificateUsage::Client));
  EXPECT_FALSE(loaded->HasExtendedKeyUsage(CertificateUsage::Server));

  const std::string der = ReadTestFile(folder_ / "request.der");
  WriteTestFile(
      folder_ / "request.pem",
      WriteCertificateRequestPem({reinterpret_cast<const uint8_t*>(der.data()), der.size()})
          .c_str());
  EXPECT_TRUE(Run("sed 's/NEW //' request.pem | cmp - made.csr"));

  EXPECT_FALSE(made->Save(Path("missing/made.p12"), result_));
  EXPECT_EQ(result_, msg::CertificateNotSaved);
}

TEST_F(CertificateTest, RefusesBadOrders) {
  CertificateOrder order;
  order.name.commonName = L"a";
  // Without keyBits the key fails first. With 1024 bits it can be made, and the unknown signature
  // algorithm is what fails.
  EXPECT_FALSE(CreateSelfSignedCertificate(order, result_));
  EXPECT_EQ(result_, msg::CertificateKeyNotGenerated);
  order.keyBits = 1024;
  order.signatureAlgorithm = "1.2.3";
  EXPECT_FALSE(CreateSelfSignedCertificate(order, result_));
  EXPECT_EQ(result_, msg::CertificateNotEncoded);
  EXPECT_FALSE(order.name.GetFailedField());
  order.name.country = L"Germany";
  EXPECT_EQ(order.name.GetFailedField(), VCertificateName::Field::Country);
}

}  // namespace
