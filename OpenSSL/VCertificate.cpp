/*
 * Reads an X.509 certificate's fields as text for logs, exports and compares it, and decodes one
 * from DER. The static helpers turn names, times and serial numbers into Unicode, and GetDetails
 * combines them into one record. The object owns the certificate, key, request and issuers it was
 * built with; what OpenSSL's get0 calls return still belongs to the certificate and isn't freed.
 */
#include "OpenSSL/VCertificate.h"

#include <openssl/x509v3.h>

#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/Hex.h"

using OpenSSL::Owned;

// An entry that is absent leaves the text empty.
static bool GetEntry(const X509_NAME* name, int nid, VUnicodeString& text) {
  // Searches from the start, so of several entries of a kind the first counts.
  const int index = X509_NAME_get_index_by_NID(name, nid, -1);
  if (index < 0) return true;
  unsigned char* utf8 = nullptr;
  // On success OpenSSL allocates the UTF-8 copy, which is freed below. A negative length means
  // that there is none.
  const int length =
      ASN1_STRING_to_UTF8(&utf8, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, index)));
  if (length < 0) return false;
  VUTF8ToUnicode(text, reinterpret_cast<const char*>(utf8), length);
  OPENSSL_free(utf8);
  return true;
}

static bool PrintTime(const ASN1_TIME* time, VUnicodeString& text) {
  const Owned<BIO> memory(BIO_new(BIO_s_mem()));
  if (!memory || ASN1_TIME_print(memory.get(), time) != 1) return false;
  text = OpenSSL::GetPrintedText(memory.get());
  return true;
}

static VUnicodeString FormatHexGroups(const uint8_t* bytes, size_t count) {
  VUnicodeString text;
  for (size_t i = 0; i < count; ++i) {
    // A space goes before bytes 2, 4, 6 and so on; with an odd count the last group is a single
    // byte.
    if (i != 0 && i % 2 == 0) text += L' ';
    text += VBytesToHex(bytes + i, 1, hex_flags::kUpperCase);
  }
  return text;
}

static VUnicodeString FormatSerialNumber(const ASN1_INTEGER* serial, SerialNumberForm form) {
  // An ASN1_INTEGER keeps its magnitude in the bytes and its sign in the type: -5 is the byte 05
  // with V_ASN1_NEG_INTEGER, and gives "-05", but "05" as groups.
  const uint8_t* magnitude = ASN1_STRING_get0_data(serial);
  const size_t count = ASN1_STRING_length(serial);
  if (count == 0) return L"00";
  if (form == SerialNumberForm::Groups) return FormatHexGroups(magnitude, count);
  const VUnicodeString sign = ASN1_STRING_type(serial) == V_ASN1_NEG_INTEGER ? L"-" : L"";
  return sign + VBytesToHex(magnitude, count);
}

namespace OpenSSL {

VCertificate::VCertificate(Owned<X509> certificate, Owned<EVP_PKEY> key, Owned<X509_REQ> request,
                           std::vector<Owned<X509>> issuers)
    : certificate_(std::move(certificate)),
      key_(std::move(key)),
      request_(std::move(request)),
      issuers_(std::move(issuers)) {}

bool VCertificate::GetDetails(CertificateDetails& details, SerialNumberForm form) const {
  details = {};
  X509* certificate = GetX509();
  const std::pair<int, VUnicodeString*> subject[] = {
      {NID_commonName, &details.commonName},
      {NID_organizationName, &details.organization},
      {NID_organizationalUnitName, &details.organizationalUnit},
      {NID_countryName, &details.country},
      {NID_localityName, &details.locality},
      {NID_stateOrProvinceName, &details.state},
      {NID_pkcs9_emailAddress, &details.email},
  };
  for (const auto& [nid, text] : subject) {
    if (!GetEntry(X509_get_subject_name(certificate), nid, *text)) return false;
  }
  int length = 0;
  // The alias is the friendly name that a PKCS #12 file can carry; without one the common name is
  // shown.
  if (const unsigned char* alias = X509_alias_get0(certificate, &length)) {
    VUTF8ToUnicode(details.displayName, reinterpret_cast<const char*>(alias), length);
  } else {
    details.displayName = details.commonName;
  }
  // Null if the key can't be decoded; the 0 bits then make the whole call fail below.
  const EVP_PKEY* key = X509_get0_pubkey(certificate);
  details.keyBits = key ? EVP_PKEY_get_bits(key) : 0;
  details.serialNumber = FormatSerialNumber(X509_get0_serialNumber(certificate), form);
  return details.keyBits != 0 && PrintTime(X509_get0_notBefore(certificate), details.validFrom) &&
         PrintTime(X509_get0_notAfter(certificate), details.validTo) &&
         GetEntry(X509_get_issuer_name(certificate), NID_commonName, details.issuerCommonName) &&
         GetThumbprint(details.thumbprint);
}

bool VCertificate::GetThumbprint(VUnicodeString& text) const {
  uint8_t digest[EVP_MAX_MD_SIZE];
  unsigned length = 0;
  if (X509_digest(GetX509(), EVP_sha1(), digest, &length) != 1) return false;
  text = VBytesToHex(digest, length);
  return true;
}

bool VCertificate::GetDer(IBuffer& buffer) const {
  // The first call only measures. The second one writes, and moves the pointer it is given past
  // the end, so it gets a local one.
  const int length = i2d_X509(GetX509(), nullptr);
  if (length <= 0) return false;
  auto* place = static_cast<unsigned char*>(buffer.Append(nullptr, length));
  return place && i2d_X509(GetX509(), &place) == length;
}

bool VCertificate::IsSameCertificate(const VCertificate& other) const {
  return X509_cmp(GetX509(), other.GetX509()) == 0;
}

bool VCertificate::HasExtendedKeyUsage(CertificateUsage usage) const {
  const uint32_t wanted = usage == CertificateUsage::Server ? XKU_SSL_SERVER : XKU_SSL_CLIENT;
  // Without the extension OpenSSL reports every usage as allowed. The flag is tested first, so
  // that such a certificate gives false.
  return (X509_get_extension_flags(GetX509()) & EXFLAG_XKUSAGE) &&
         (X509_get_extended_key_usage(GetX509()) & wanted);
}

bool VCertificate::GetExpiryTime(VFileTime& time) const {
  tm parts;
  if (ASN1_TIME_to_tm(X509_get0_notAfter(GetX509()), &parts) != 1) return false;
  // The parts are in GMT, hence timegm and not mktime, which would apply the local time zone.
  time = VTimeToFileTime(timegm(&parts));
  return true;
}

}  // namespace OpenSSL

CertificatePointer CreateCertificateFromDer(std::span<const uint8_t> certificate,
                                            std::span<const uint8_t> request) {
  // The d2i functions advance the pointer they read from, hence a variable of its own, which is
  // set again for the request.
  const uint8_t* bytes = certificate.data();
  Owned<X509> decoded(d2i_X509(nullptr, &bytes, std::ssize(certificate)));
  bytes = request.data();
  Owned<X509_REQ> decodedRequest(
      request.empty() ? nullptr : d2i_X509_REQ(nullptr, &bytes, std::ssize(request)));
  if (!decoded || (!request.empty() && !decodedRequest)) return {};
  return MakeObject<OpenSSL::VCertificate>(std::move(decoded), nullptr, std::move(decodedRequest));
}
