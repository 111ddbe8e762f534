// Loading and saving of certificates.

#include <fcntl.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/pkcs12.h>
#include <openssl/provider.h>
#include <sys/stat.h>
#include <unistd.h>

#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/text/Encoding.h"
#include "OpenSSL/TlsMessages.h"
#include "OpenSSL/VCertificate.h"

using OpenSSL::Owned;
using OpenSSL::TakeErrorText;

static VUnicodeString ReplaceCertificateExtension(const VUnicodeString& path,
                                                  const wchar_t* extension) {
  const VUnicodeString old(VGetExtension(path, /*withDot=*/true));
  const bool isPkcs12 = old.CompareNoCase(L".pfx") == 0 || old.CompareNoCase(L".p12") == 0;
  return (isPkcs12 ? path.Left(path.length() - old.length()) : path) + extension;
}

// A failure goes into OpenSSL's error queue.
static Owned<BIO> Open(const VUnicodeString& path, int flags, mode_t mode = 0) {
  std::string native;
  errno = EILSEQ;
  const int descriptor =
      VFileNameToNative(path, native) ? open(native.c_str(), flags | O_CLOEXEC, mode) : -1;
  if (descriptor != -1) return Owned<BIO>(BIO_new_fd(descriptor, BIO_CLOSE));
  ERR_raise(ERR_LIB_SYS, errno);
  return {};
}

static bool Parse(PKCS12* container, const VString& password, Owned<X509>& certificate,
                  Owned<EVP_PKEY>& key) {
  X509* newCertificate = nullptr;
  EVP_PKEY* newKey = nullptr;
  const bool parsed = PKCS12_parse(container, password.c_str(), &newKey, &newCertificate, nullptr);
  certificate.reset(newCertificate);
  key.reset(newKey);
  return parsed;
}

// The cause of a failure, in words for whoever has configured the file.
static VUnicodeString Explain(uint32_t cause) {
  ERR_clear_error();
  return VReportMessageParams(cause).GetTextTrimmed();
}

// Empty after a success, else the cause.
static VUnicodeString ReadPkcs12(const VUnicodeString& path, const VUnicodeString& password,
                                 Owned<X509>& certificate, Owned<EVP_PKEY>& key) {
  const Owned<BIO> file = Open(path, O_RDONLY);
  if (!file) return VUnicodeString(TakeErrorText());
  const Owned<PKCS12> container(d2i_PKCS12_bio(file.get(), nullptr));
  if (!container) return Explain(msg::CertificateNotPkcs12);
  const VString narrowPassword(password.c_str(), StringMode::Secure);
  if (Parse(container.get(), narrowPassword, certificate, key)) return {};
  const bool isLocked = ERR_GET_REASON(ERR_peek_last_error()) == PKCS12_R_MAC_VERIFY_FAILURE;
  if (isLocked && password.IsEmpty()) return Explain(msg::CertificateHasPassword);

  // Older files are encrypted with RC2, which is kept from everything but this.
  OSSL_PROVIDER* legacy = OSSL_PROVIDER_try_load(nullptr, "legacy", /*retain_fallbacks=*/1);
  if (!legacy) return VUnicodeString(TakeErrorText());
  ERR_clear_error();
  const bool parsed = Parse(container.get(), narrowPassword, certificate, key);
  const VUnicodeString cause(parsed ? VString() : TakeErrorText());
  OSSL_PROVIDER_unload(legacy);
  return cause;
}

static VUnicodeString FindSupplementalFile(const VUnicodeString& path) {
  for (const wchar_t* extension : {L".crt", L".cer"}) {
    const VUnicodeString name = ReplaceCertificateExtension(path, extension);
    if (VFileStatus(name.c_str()).Exists()) return name;
  }
  return {};
}

static VReportMessageParams NotLoaded(const VUnicodeString& path, const VUnicodeString& cause) {
  return VReportMessageParams(msg::CertificateNotLoaded).With(path).With(cause);
}

static Owned<X509> ReadPemOrDer(const VUnicodeString& path, VReportMessageParams& error) {
  const Owned<BIO> file = Open(path, O_RDONLY);
  if (!file) {
    error = NotLoaded(path, VUnicodeString(TakeErrorText()));
    return {};
  }
  Owned<X509> certificate(PEM_read_bio_X509(file.get(), nullptr, nullptr, nullptr));
  if (certificate) return certificate;
  VReportMessageParams causes(msg::NeitherPemNorDer);
  causes.AddInsert(TakeErrorText());
  BIO_reset(file.get());
  certificate.reset(d2i_X509_bio(file.get(), nullptr));
  if (!certificate) error = NotLoaded(path, causes.With(TakeErrorText()).GetTextTrimmed());
  return certificate;
}

CertificatePointer LoadCertificateFromFile(const VUnicodeString& path,
                                           const VUnicodeString& password,
                                           VReportMessageParams& result,
                                           VReportMessageParams& warning) {
  warning.Reset(0);
  ERR_clear_error();
  Owned<X509> certificate;
  Owned<EVP_PKEY> key;
  const VUnicodeString cause = ReadPkcs12(path, password, certificate, key);
  if (!cause.IsEmpty()) {
    result = NotLoaded(path, cause);
    return {};
  }
  if (!certificate || !key) {
    result = NotLoaded(path, VReportMessageParams(msg::CertificateNotForSsl).GetTextTrimmed());
    return {};
  }

  const VUnicodeString supplement = FindSupplementalFile(path);
  if (supplement.IsEmpty()) {
    result = VReportMessageParams(msg::CertificateLoaded).With(path);
  } else {
    certificate = ReadPemOrDer(supplement, result);
    if (!certificate) return {};
    if (X509_check_private_key(certificate.get(), key.get()) != 1) {
      warning = VReportMessageParams(msg::SupplementDoesNotMatchKey).With(path).With(supplement);
    }
    result = VReportMessageParams(msg::CertificateAndSupplementLoaded).With(path).With(supplement);
  }
  return MakeObject<OpenSSL::VCertificate>(std::move(certificate), std::move(key));
}

bool CheckCertificateFile(const VUnicodeString& path, const VUnicodeString& password,
                          VReportMessageParams& report) {
  VReportMessageParams warning;
  if (LoadCertificateFromFile(path, password, report, warning)) return true;
  report.Reset(msg::CertificateFileInvalid);
  return false;
}

static bool WritePkcs12(const VUnicodeString& path, X509* certificate, EVP_PKEY* key) {
  constexpr mode_t kOwnerOnly = 0600;
  const Owned<PKCS12> container(
      PKCS12_create("", nullptr, key, certificate, nullptr, 0, 0, 0, 0, 0));
  if (!container) return false;
  const Owned<BIO> file = Open(path, O_WRONLY | O_CREAT | O_TRUNC, kOwnerOnly);
  if (!file) return false;
  // The file may have been there before.
  if (fchmod(static_cast<int>(BIO_get_fd(file.get(), nullptr)), kOwnerOnly) == 0 &&
      i2d_PKCS12_bio(file.get(), container.get()) == 1) {
    return true;
  }
  ERR_raise(ERR_LIB_SYS, errno);
  return false;
}

static bool WriteRequest(const VUnicodeString& path, X509_REQ* request) {
  const Owned<BIO> file = Open(path, O_WRONLY | O_CREAT | O_TRUNC, 0666);
  return file && PEM_write_bio_X509_REQ(file.get(), request) == 1;
}

bool OpenSSL::VCertificate::Save(const VUnicodeString& path, VReportMessageParams& report) const {
  ERR_clear_error();
  if (WritePkcs12(path, GetX509(), GetPrivateKey()) &&
      (!request_ || WriteRequest(ReplaceCertificateExtension(path, L".csr"), request_.get()))) {
    report.Reset(0);
    return true;
  }
  report = VReportMessageParams(msg::CertificateNotSaved).With(path).With(TakeErrorText());
  return false;
}
