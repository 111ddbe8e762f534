#pragma once

#include "Library/VUtils/objects/IBuffer.h"
#include "Library/VUtils/reports/VReportMessageParams.h"

// A certificate as logs describe it.
struct CertificateDetails {
  VUnicodeString displayName;
  VUnicodeString commonName, organization, organizationalUnit, country, locality, state, email;
  uint32_t keyBits = 0;
  VUnicodeString serialNumber, validFrom, validTo, issuerCommonName, thumbprint;
};

namespace OpenSSL {

// An X.509 certificate; a server's own comes with its private key.
class VCertificate final : public VUnknown<IUnknown> {
 public:
  bool GetDetails(CertificateDetails& details) const;
  bool GetThumbprint(VUnicodeString& text) const;  // SHA-1, lowercase, ":" between bytes
  bool GetDer(IBuffer& buffer) const;              // appends
};

}  // namespace OpenSSL

using CertificatePointer = VUnknownPointer<OpenSSL::VCertificate>;

// Reads a PKCS #12 file, and the .crt or .cer beside it if there is one. Null with the reason in
// `result`. `warning` gets an identifier when the certificate loads but won't serve.
CertificatePointer LoadCertificateFromFile(const VUnicodeString& path,
                                           const VUnicodeString& password,
                                           VReportMessageParams& result,
                                           VReportMessageParams& warning);
