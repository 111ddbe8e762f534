#pragma once

#include <span>
#include <vector>

#include "Library/VUtils/objects/IBuffer.h"
#include "Library/VUtils/reports/VReportMessageParams.h"
#include "Library/VUtils/system/VTime.h"
#include "OpenSSL/Owned.h"

// A certificate as logs describe it.
struct CertificateDetails {
  VUnicodeString displayName;
  VUnicodeString commonName, organization, organizationalUnit, country, locality, state, email;
  uint32_t keyBits = 0;
  VUnicodeString serialNumber, validFrom, validTo, issuerCommonName, thumbprint;
};

enum class SerialNumberForm { Colons /* 0a:1b:2c */, Groups /* 0A1B 2C */ };
enum class CertificateUsage { Server, Client };

namespace OpenSSL {

struct ServerContext {
  Owned<SSL_CTX> context;
  bool hasTrustStore = false;
  pid_t ticketKeyOwner = 0;
};

// An X.509 certificate; a server's own comes with its private key, and with its issuers as far as
// its file has them.
class VCertificate final : public VUnknown<IUnknown> {
 public:
  explicit VCertificate(Owned<X509> certificate, Owned<EVP_PKEY> key = {},
                        Owned<X509_req_st> request = {}, std::vector<Owned<X509>> issuers = {});

  bool GetDetails(CertificateDetails& details,
                  SerialNumberForm form = SerialNumberForm::Colons) const;
  bool GetThumbprint(VUnicodeString& text) const;  // SHA-1, lowercase, ":" between bytes
  bool GetDer(IBuffer& buffer) const;              // appends
  bool IsSameCertificate(const VCertificate& other) const;
  bool HasExtendedKeyUsage(CertificateUsage usage) const;  // no program calls this yet
  bool GetExpiryTime(VFileTime& time) const;               // no program calls this yet

  // As a PKCS #12 file without a password, for its owner alone; a request goes beside it as .csr.
  bool Save(const VUnicodeString& path, VReportMessageParams& report) const;

  X509* GetX509() const { return certificate_.get(); }
  EVP_PKEY* GetPrivateKey() const { return key_.get(); }                   // may be null
  const std::vector<Owned<X509>>& GetIssuers() const { return issuers_; }  // in any order

 private:
  friend class SslContexts;

  const Owned<X509> certificate_;
  const Owned<EVP_PKEY> key_;
  const Owned<X509_req_st> request_;
  const std::vector<Owned<X509>> issuers_;
  ServerContext server_;  // shared by all connections that show this certificate
};

}  // namespace OpenSSL

using CertificatePointer = VUnknownPointer<OpenSSL::VCertificate>;

// Reads a PKCS #12 file, and the .crt or .cer beside it if there is one: a CA's answer to a request
// for that key. The answer takes the place of the file's certificate, unless it is for another key,
// which `warning` tells. Null with the reason in `result`.
CertificatePointer LoadCertificateFromFile(const VUnicodeString& path,
                                           const VUnicodeString& password,
                                           VReportMessageParams& result,
                                           VReportMessageParams& warning);
// No program calls this yet.
bool CheckCertificateFile(const VUnicodeString& path, const VUnicodeString& password,
                          VReportMessageParams& report);

// Without a key. Null for bytes that are no certificate, or no request. No program calls this yet.
CertificatePointer CreateCertificateFromDer(std::span<const uint8_t> certificate,
                                            std::span<const uint8_t> request = {});
