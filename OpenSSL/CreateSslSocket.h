#pragma once

#include "OpenSSL/ISslSocket.h"
#include "OpenSSL/VCertificate.h"

// TLS over `lower`, which has no request outstanding. `flags` are of tls_flag. What goes wrong here
// is reported by Negotiate.
SslSocketPointer CreateSslServerSocket(ISocket* lower, OpenSSL::VCertificate* certificate,
                                       uint32_t flags);
SslSocketPointer CreateSslClientSocket(ISocket* lower, const VString& host,
                                       OpenSSL::VCertificate* certificate, uint32_t flags);

// Does now what the first connection with this certificate and these flags would have to do, so
// that the processes which are forked from this one find it done.
void PrepareSslServer(OpenSSL::VCertificate& certificate, uint32_t flags);
