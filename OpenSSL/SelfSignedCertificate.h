#pragma once

#include "OpenSSL/VCertificate.h"
#include "OpenSSL/VCertificateName.h"

// The object identifiers of the signatures that can be made.
inline constexpr std::string_view kSha1WithRsa = "1.2.840.113549.1.1.5";
inline constexpr std::string_view kSha256WithRsa = "1.2.840.113549.1.1.11";

struct CertificateOrder {
  VCertificateName name;
  VFileTime expiry = 0;
  CertificateUsage usage = CertificateUsage::Server;
  bool withRequest = false;  // for a CA to sign; VCertificate::Save writes it
  uint32_t keyBits = 0;
  std::string_view signatureAlgorithm = kSha256WithRsa;
};

// With a new RSA key, valid from now. Null with the reason in `report`. No program uses this yet,
// only its tests.
CertificatePointer CreateSelfSignedCertificate(const CertificateOrder& order,
                                               VReportMessageParams& report);

// A request, given in DER, as the text that CAs take. Empty for no bytes.
VString WriteCertificateRequestPem(std::span<const uint8_t> request);
