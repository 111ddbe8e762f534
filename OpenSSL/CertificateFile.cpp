// Loading and saving of certificates.

#include <fcntl.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/pkcs12.h>
#include <openssl/provider.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <iterator>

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
  // The error for a name that cannot be converted: open is not called then and sets no errno.
  errno = EILSEQ;
  const int descriptor =
      VFileNameToNative(path, native) ? open(native.c_str(), flags | O_CLOEXEC, mode) : -1;
  // With BIO_CLOSE the descriptor belongs to the BIO and is closed when that is freed.
  if (descriptor != -1) return Owned<BIO>(BIO_new_fd(descriptor, BIO_CLOSE));
  ERR_raise(ERR_LIB_SYS, errno);
  return {};
}

namespace {

// What one file yields. ReadPemOrDer leaves `key` empty, so the private key comes from the PKCS#12
// container alone.
struct Contents {
  Owned<X509> certificate;
  Owned<EVP_PKEY> key;
  std::vector<Owned<X509>> issuers;
};

}  // namespace

static bool Parse(PKCS12* container, const VString& password, Contents& out) {
  X509* certificate = nullptr;
  EVP_PKEY* key = nullptr;
  // Has to start as null, which makes PKCS12_parse allocate a stack of its own.
  STACK_OF(X509)* others = nullptr;
  const bool parsed = PKCS12_parse(container, password.c_str(), &key, &certificate, &others);
  // Takes ownership even after a failure, and replaces what an earlier attempt left in `out`.
  out = {Owned<X509>(certificate), Owned<EVP_PKEY>(key), {}};
  while (sk_X509_num(others) > 0) out.issuers.emplace_back(sk_X509_shift(others));
  // Frees the stack alone, as its certificates have moved to out.issuers. If there was none,
  // sk_X509_num answered -1 and the loop did not run.
  sk_X509_free(others);
  return parsed;
}

// The cause of a failure, in words for the administrator.
static VUnicodeString Explain(uint32_t cause) {
  // The message replaces OpenSSL's own entries, which would otherwise stay queued for a later
  // call.
  ERR_clear_error();
  return VReportMessageParams(cause).GetTextTrimmed();
}

// Empty after a success, else the cause.
static VUnicodeString ReadPkcs12(const VUnicodeString& path, const VUnicodeString& password,
                                 Contents& out) {
  const Owned<BIO> file = Open(path, O_RDONLY);
  if (!file) return VUnicodeString(TakeErrorText());
  const Owned<PKCS12> container(d2i_PKCS12_bio(file.get(), nullptr));
  if (!container) return Explain(msg::CertificateNotPkcs12);
  const VString narrowPassword(password.c_str(), StringMode::Secure);
  if (Parse(container.get(), narrowPassword, out)) return {};
  // Only peeks, so the entry stays in the queue. It has to be read before the second attempt
  // clears the queue.
  const bool isLocked = ERR_GET_REASON(ERR_peek_last_error()) == PKCS12_R_MAC_VERIFY_FAILURE;
  // An empty password that fails the MAC check means that the file needs one. After a wrong
  // password the code goes on, and the second attempt gives the cause.
  if (isLocked && password.IsEmpty()) return Explain(msg::CertificateHasPassword);

  // Older files are encrypted with RC2. The provider that has it is loaded for this alone.
  OSSL_PROVIDER* legacy = OSSL_PROVIDER_try_load(nullptr, "legacy", /*retain_fallbacks=*/1);
  if (!legacy) return VUnicodeString(TakeErrorText());
  // Drops the errors of the first attempt, so that the cause tells of the second one alone.
  ERR_clear_error();
  const bool parsed = Parse(container.get(), narrowPassword, out);
  const VUnicodeString cause(parsed ? VString() : TakeErrorText());
  // Reached after success and failure alike, so each load is matched by one unload.
  OSSL_PROVIDER_unload(legacy);
  return cause;
}

// The file with a CA's answer to a request for the key; empty if there is none.
static VUnicodeString FindSupplementalFile(const VUnicodeString& path) {
  // The order decides when both exist: for site.pfx, site.crt is taken before site.cer.
  for (const wchar_t* extension : {L".crt", L".cer"}) {
    const VUnicodeString name = ReplaceCertificateExtension(path, extension);
    if (VFileStatus(name.c_str()).Exists()) return name;
  }
  return {};
}

static VReportMessageParams NotLoaded(const VUnicodeString& path, const VUnicodeString& cause) {
  return VReportMessageParams(msg::CertificateNotLoaded).With(path).With(cause);
}

// False, with the reason in `error`, for a file without a certificate. Further ones in it are
// issuers.
static bool ReadPemOrDer(const VUnicodeString& path, Contents& out, VReportMessageParams& error) {
  const Owned<BIO> file = Open(path, O_RDONLY);
  if (!file) {
    error = NotLoaded(path, VUnicodeString(TakeErrorText()));
    return false;
  }
  // Each call goes on where the last one stopped, and gives null at the end of the file or on an
  // error.
  const auto readPem = [&file] {
    return Owned<X509>(PEM_read_bio_X509(file.get(), nullptr, nullptr, nullptr));
  };
  out.certificate = readPem();
  if (out.certificate) {
    while (auto issuer = readPem()) out.issuers.push_back(std::move(issuer));
    // The loop ends by a failed read, so even a good file leaves an error in the queue.
    ERR_clear_error();
    return true;
  }
  VReportMessageParams causes(msg::NeitherPemNorDer);
  // Fetched before the DER attempt, whose own error becomes the second insert: the final message
  // explains both.
  causes.AddInsert(TakeErrorText());
  // The PEM attempt has read through the file, so DER has to start again from its beginning.
  BIO_reset(file.get());
  out.certificate.reset(d2i_X509_bio(file.get(), nullptr));
  if (out.certificate) return true;
  error = NotLoaded(path, causes.With(TakeErrorText()).GetTextTrimmed());
  return false;
}

// The container must supply both a certificate and its key. A .crt or .cer file beside it then
// replaces the certificate if it belongs to that key. One for another key only sets `warning`,
// while one that cannot be read makes the whole load fail.
CertificatePointer LoadCertificateFromFile(const VUnicodeString& path,
                                           const VUnicodeString& password,
                                           VReportMessageParams& result,
                                           VReportMessageParams& warning) {
  warning.Reset(0);
  // Errors left by earlier work on this thread would otherwise turn up in this call's messages.
  ERR_clear_error();
  Contents contents;
  const VUnicodeString cause = ReadPkcs12(path, password, contents);
  if (!cause.IsEmpty()) {
    result = NotLoaded(path, cause);
    return {};
  }
  // PKCS12_parse also succeeds for a container that lacks one of the two.
  if (!contents.certificate || !contents.key) {
    result = NotLoaded(path, VReportMessageParams(msg::CertificateNotForSsl).GetTextTrimmed());
    return {};
  }

  // Stays in place if there is no supplement or it is for another key; ReadPemOrDer writes to
  // `result` only when it fails.
  result = VReportMessageParams(msg::CertificateLoaded).With(path);
  const VUnicodeString supplement = FindSupplementalFile(path);
  if (!supplement.IsEmpty()) {
    Contents other;
    if (!ReadPemOrDer(supplement, other, result)) return {};
    const bool isForKey = X509_check_private_key(other.certificate.get(), contents.key.get()) == 1;
    // A mismatch leaves an error in the queue, though here it is no more than a warning.
    ERR_clear_error();
    if (isForKey) {
      contents.certificate = std::move(other.certificate);
      // The container's issuers are kept, and those of the supplement follow them.
      std::ranges::move(other.issuers, std::back_inserter(contents.issuers));
      result =
          VReportMessageParams(msg::CertificateAndSupplementLoaded).With(path).With(supplement);
    } else {
      warning = VReportMessageParams(msg::SupplementNotUsed).With(path).With(supplement);
    }
  }
  return MakeObject<OpenSSL::VCertificate>(std::move(contents.certificate), std::move(contents.key),
                                           nullptr, std::move(contents.issuers));
}

// After a success `report` holds the message of the load. After a failure the detailed reason
// gives way to a general one. The warning is dropped in both cases.
bool CheckCertificateFile(const VUnicodeString& path, const VUnicodeString& password,
                          VReportMessageParams& report) {
  VReportMessageParams warning;
  if (LoadCertificateFromFile(path, password, report, warning)) return true;
  report.Reset(msg::CertificateFileInvalid);
  return false;
}

static bool WritePkcs12(const VUnicodeString& path, X509* certificate, EVP_PKEY* key) {
  constexpr mode_t kOwnerOnly = 0600;
  // Built before the file is opened: O_TRUNC empties an existing file, so a failure here leaves
  // the old one as it was.
  const Owned<PKCS12> container(
      PKCS12_create("", nullptr, key, certificate, nullptr, 0, 0, 0, 0, 0));
  if (!container) return false;
  const Owned<BIO> file = Open(path, O_WRONLY | O_CREAT | O_TRUNC, kOwnerOnly);
  if (!file) return false;
  // A file that was there before has kept its mode.
  if (fchmod(static_cast<int>(BIO_get_fd(file.get(), nullptr)), kOwnerOnly) == 0 &&
      i2d_PKCS12_bio(file.get(), container.get()) == 1) {
    return true;
  }
  // fchmod reports through errno alone, so the reason must be queued for Save to find it.
  ERR_raise(ERR_LIB_SYS, errno);
  return false;
}

// The umask narrows this mode as usual. A request carries no private key, so it needs no
// owner-only mode as the container does.
static bool WriteRequest(const VUnicodeString& path, X509_REQ* request) {
  const Owned<BIO> file = Open(path, O_WRONLY | O_CREAT | O_TRUNC, 0666);
  return file && PEM_write_bio_X509_REQ(file.get(), request) == 1;
}

// The container is written first, then the request, if there is one, beside it: site.pfx goes with
// site.csr. If the request cannot be written, the answer is false although the container is
// already on disk.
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
