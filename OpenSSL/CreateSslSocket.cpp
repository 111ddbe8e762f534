/*
 * Creates TLS sockets over a lower socket, and does a server's first-use work ahead of time.
 * PrepareSslServer obtains the server context, then RehearseHandshake plays a handshake in memory
 * between two user contexts, once for each of TLS 1.2 and 1.3 that the flags enable.
 */
#include "OpenSSL/CreateSslSocket.h"

#include <openssl/evp.h>
#include <openssl/x509.h>

#include "Library/VUtils/objects/VBasicBuffer.h"
#include "OpenSSL/SslContexts.h"
#include "OpenSSL/VSslSocket.h"

using namespace OpenSSL;
using Role = VSslUserContext::Role;

SslSocketPointer CreateSslServerSocket(ISocket* lower, VCertificate* certificate, uint32_t flags) {
  return MakeObject<VSslSocket>(lower, Role::Server, VString(), certificate, flags);
}

SslSocketPointer CreateSslClientSocket(ISocket* lower, const VString& host,
                                       VCertificate* certificate, uint32_t flags) {
  return MakeObject<VSslSocket>(lower, Role::Client, host, certificate, flags);
}

// OpenSSL looks each algorithm up when it is first used, and keeps it.
static void RehearseHandshake(VCertificate& certificate, uint32_t versions) {
  // Unverified, so that a certificate this machine does not trust cannot end the rehearsal early.
  VSslUserContext client(Role::Client, nullptr, versions | tls_flag::kVerifyNone);
  VSslUserContext server(Role::Server, &certificate, versions);
  auto flight = MakeObject<VBasicBuffer>(0);
  // Each side's output is the next one's input, and the client starts with none. Four turns
  // complete TLS 1.2: hello, server's reply, client's Finished, server's Finished.
  for (VSslUserContext* side : {&client, &server, &client, &server}) {
    const auto answer = MakeObject<VBasicBuffer>(0);
    Wire wire{{static_cast<uint8_t*>(flight->GetData()), flight->GetDataLength()}, answer.Get()};
    // Not reported, as the rehearsal only saves later work.
    if (side->ContinueHandshake(wire) == VSslUserContext::Result::Failed) return;
    flight = answer;
  }
}

void PrepareSslServer(VCertificate& certificate, uint32_t flags) {
  Owned<SSL_CTX> context;
  if (SslContexts::GetForServer(&certificate, flags, context) != 0) return;
  // With a copy of the key: the blinding that its first use sets up would be the same in all
  // processes.
  const auto copy =
      MakeObject<VCertificate>(Owned<X509>(X509_dup(certificate.GetX509())),
                               Owned<EVP_PKEY>(EVP_PKEY_dup(certificate.GetPrivateKey())));
  for (const uint32_t version : {tls_flag::kProtocolTls12, tls_flag::kProtocolTls13}) {
    if (flags & version) RehearseHandshake(*copy, version);
  }
}
