/*
 * Makes a new RSA key and a version 3 certificate that is its own issuer, with a request for the
 * same key and name on demand. CreateSelfSignedCertificate makes the key, lets FillAndSign
 * complete the certificate, and only then builds the request. A step that fails ends the work with
 * a message, to which the text from OpenSSL's error queue is added.
 */
#include "OpenSSL/SelfSignedCertificate.h"

#include <openssl/err.h>
#include <openssl/rsa.h>
#include <openssl/x509v3.h>

#include "Library/VUtils/text/Base64Codec.h"
#include "OpenSSL/TlsMessages.h"

using OpenSSL::Owned;

// Null for any other algorithm. FillAndSign refuses that, and runs before CreateRequest, which
// passes the digest on unchecked.
static const EVP_MD* GetDigest(std::string_view signatureAlgorithm) {
  if (signatureAlgorithm == kSha1WithRsa) return EVP_sha1();
  return signatureAlgorithm == kSha256WithRsa ? EVP_sha256() : nullptr;
}

static bool SetRandomSerialNumber(X509* certificate) {
  // 20 bytes have 160 bits, and the top one is the sign in DER. With 159 random bits it stays 0,
  // and no 21st byte is needed.
  constexpr int kBits = 159;  // positive in the 20 bytes that RFC 5280 allows
  const Owned<BIGNUM> number(BN_new());
  return number && BN_rand(number.get(), kBits, BN_RAND_TOP_ANY, BN_RAND_BOTTOM_ANY) == 1 &&
         BN_to_ASN1_INTEGER(number.get(), X509_get_serialNumber(certificate));
}

static bool AddExtension(X509* certificate, int nid, const char* value) {
  X509V3_CTX context = {};
  X509V3_set_ctx(&context, certificate, certificate, nullptr, nullptr, 0);
  X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, &context, nid, value);
  // X509_add_ext stores a copy, so the extension is freed here whether or not it was added.
  const bool added = extension && X509_add_ext(certificate, extension, -1) == 1;
  X509_EXTENSION_free(extension);
  return added;
}

// 0, or the message that says which step failed.
static uint32_t FillAndSign(X509* certificate, EVP_PKEY* key, const CertificateOrder& order) {
  if (!SetRandomSerialNumber(certificate)) return msg::CertificateSerialNotGenerated;
  // Points into the certificate, so AddNameEntries fills the subject in place. The issuer is
  // copied from it and has to come after that.
  X509_NAME* subject = X509_get_subject_name(certificate);
  // AddNameEntries answers a field only if that is refused.
  if (X509_set_version(certificate, X509_VERSION_3) != 1 ||
      !ASN1_TIME_set(X509_getm_notBefore(certificate), VTime::Now().GetTime()) ||
      !ASN1_TIME_set(X509_getm_notAfter(certificate), VFileTimeToTime(order.expiry)) ||
      X509_set_pubkey(certificate, key) != 1 || order.name.AddNameEntries(subject) ||
      X509_set_issuer_name(certificate, subject) != 1) {
    return msg::CertificateNotEncoded;
  }
  // The order counts: the authority's key identifier is taken from the subject's, which must be in
  // the certificate by then, and that one is a hash of the public key set above.
  const struct {
    int nid;
    const char* value;
    uint32_t failure;
  } extensions[] = {
      {NID_basic_constraints, "CA:TRUE,pathlen:1", msg::BasicConstraintsNotAdded},
      {NID_key_usage, "digitalSignature,keyAgreement,keyEncipherment,dataEncipherment",
       msg::KeyUsageNotAdded},
      {NID_subject_key_identifier, "hash", msg::SubjectKeyIdentifierNotAdded},
      {NID_authority_key_identifier, "keyid:always,issuer:always",
       msg::AuthorityKeyIdentifierNotAdded},
      {NID_ext_key_usage, order.usage == CertificateUsage::Client ? "clientAuth" : "serverAuth",
       msg::EnhancedKeyUsageNotAdded},
  };
  for (const auto& [nid, value, failure] : extensions) {
    if (!AddExtension(certificate, nid, value)) return failure;
  }
  // The signature covers all fields and extensions, so nothing may change after it.
  const EVP_MD* digest = GetDigest(order.signatureAlgorithm);
  return digest && X509_sign(certificate, key, digest) > 0 ? 0 : msg::CertificateNotEncoded;
}

static Owned<X509_REQ> CreateRequest(EVP_PKEY* key, const CertificateOrder& order) {
  Owned<X509_REQ> request(X509_REQ_new());
  if (!request || X509_REQ_set_version(request.get(), X509_REQ_VERSION_1) != 1 ||
      order.name.AddNameEntries(X509_REQ_get_subject_name(request.get())) ||
      X509_REQ_set_pubkey(request.get(), key) != 1 ||
      X509_REQ_sign(request.get(), key, GetDigest(order.signatureAlgorithm)) <= 0) {
    return {};
  }
  return request;
}

CertificatePointer CreateSelfSignedCertificate(const CertificateOrder& order,
                                               VReportMessageParams& report) {
  const auto fail = [&](uint32_t id) {
    report = VReportMessageParams(id).With(OpenSSL::TakeErrorText());
    return CertificatePointer();
  };
  // Errors left by earlier calls would otherwise be reported as the reason, since TakeErrorText
  // takes the oldest.
  ERR_clear_error();
  Owned<EVP_PKEY> key(EVP_RSA_gen(order.keyBits));
  if (!key) return fail(msg::CertificateKeyNotGenerated);
  Owned<X509> certificate(X509_new());
  if (!certificate) return fail(msg::CertificateNotEncoded);
  if (const uint32_t id = FillAndSign(certificate.get(), key.get(), order)) return fail(id);
  Owned<X509_REQ> request = order.withRequest ? CreateRequest(key.get(), order) : nullptr;
  if (order.withRequest && !request) return fail(msg::CertificateRequestNotEncoded);
  report.Reset(0);
  return MakeObject<OpenSSL::VCertificate>(std::move(certificate), std::move(key),
                                           std::move(request));
}

VString WriteCertificateRequestPem(std::span<const uint8_t> request) {
  if (request.empty()) return {};
  // 48 bytes make 64 Base64 characters, and as a multiple of 3 they need no padding before the
  // last line: 100 bytes give lines of 64, 64 and 8 characters.
  constexpr size_t kBytesPerLine = 48;
  VString text = "-----BEGIN NEW CERTIFICATE REQUEST-----\n";
  for (size_t start = 0; start < request.size(); start += kBytesPerLine) {
    text += Base64Codec::EncodeToString(request.data() + start,
                                        std::min(kBytesPerLine, request.size() - start));
    text += '\n';
  }
  return text + "-----END NEW CERTIFICATE REQUEST-----\n";
}
