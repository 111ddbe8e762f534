#pragma once

#include "OpenSSL/VCertificate.h"
#include "OpenSSL/VSslSessionCache.h"

// What a handshake has agreed on.
struct CipherInfo {
  VUnicodeString protocol, cipher, mac, keyExchange;
  uint32_t cipherBits = 0, macBits = 0, keyExchangeBits = 0;  // 0: unknown, as for an AEAD's MAC
};

// What this side offers.
struct ProtocolSupport {
  uint32_t mask = 0;                     // of tls_flag
  VUnicodeString protocols, algorithms;  // names joined with ","
  uint32_t minBits = 0, maxBits = 0;     // of the ciphers
};

// The peer's certificate with the verdict on its chain.
struct PeerCertificateStatus {
  CertificatePointer certificate;
  bool trusted = false;
  uint32_t statusId = 0;  // the message "trusted", or "untrusted" with the detail as %1
  VUnicodeString detail;
};

// The session of one TLS connection. After a failure GetLastError has the reason.
class ISocketCredentials {
 public:
  using SessionCachePointer = VUnknownPointer<OpenSSL::VSslSessionCache>;

  // Lets another connection resume this one's session: UseSessionCache comes before Negotiate.
  virtual SessionCachePointer GetSessionCache() = 0;
  virtual bool UseSessionCache(OpenSSL::VSslSessionCache& cache) = 0;
  virtual bool IsSessionReused(bool* isBeforeTls13) const = 0;  // no program calls this yet

  // Once the handshake is complete. Null or false when there is no certificate.
  virtual CertificatePointer GetPeerCertificate() = 0;
  virtual bool GetPeerCertificateStatus(PeerCertificateStatus& status) = 0;
  virtual CertificatePointer GetLocalCertificate() = 0;  // no program calls this yet
  virtual bool GetCipherInfo(CipherInfo& info) = 0;
  virtual bool GetProtocolSupport(ProtocolSupport& support) = 0;
  virtual const IReportMessageParams& GetLastError() const = 0;
  // For the log: the status of a failed handshake, and the TLS library's reason where it has one.
  virtual VReportMessageParams ExplainHandshake(uint32_t status) const = 0;

 protected:
  ~ISocketCredentials() = default;
};

// The names of the protocol bits in the mask, joined with ",".
VUnicodeString FormatProtocolMask(uint32_t mask);
