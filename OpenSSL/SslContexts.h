#pragma once

#include "OpenSSL/VCertificate.h"

namespace OpenSSL {

// Where connections get their SSL_CTX, with its ciphers, certificate and trusted authorities.
// `flags` are of tls_flag. Both answer 0, or the message that says what failed.
class SslContexts {
 public:
  // Making one takes longer than a handshake, so a certificate keeps its own.
  static uint32_t GetForServer(VCertificate* certificate, uint32_t flags, Owned<SSL_CTX>& out);
  static uint32_t CreateForClient(VCertificate* certificate, uint32_t flags, Owned<SSL_CTX>& out);
};

Owned<SSL_CTX> Share(SSL_CTX* context);

}  // namespace OpenSSL
