#pragma once

#include "ssh/keys/DerCursor.h"
#include "ssh/pkcs11/Pkcs11Private.h"

namespace SSH2 {

// What an X.509 certificate says before its key. What can't be read stays empty.
struct CertificateFields {
  explicit CertificateFields(DerCursor::Bytes der);

  struct Validity {
    int64_t notBefore, notAfter;  // seconds since 1970
  };

  VString signatureOid;
  VUnicodeString issuer, subject;  // as X500Name writes them
  std::optional<Validity> validity;
};

// The certificate, the one among `others` that has the name of its issuer, and so on. Nothing is
// verified. None comes twice, so self-signed ones and those that issued each other end the chain.
std::vector<TokenBytes> CollectChain(const TokenBytes& der,
                                     const std::vector<CertificateObject>& others);

}  // namespace SSH2
