#include "OpenSSL/SslContexts.h"

#include <openssl/err.h>
#include <openssl/rand.h>
#include <openssl/ssl.h>
#include <unistd.h>

#include "OpenSSL/ISslSocket.h"
#include "OpenSSL/TlsMessages.h"

namespace OpenSSL {

// The system's choice without the weak ones.
static std::string GetCipherList(const SSL_CTX* context) {
  std::string list;
  const STACK_OF(SSL_CIPHER)* ciphers = SSL_CTX_get_ciphers(context);
  for (int i = 0; i < sk_SSL_CIPHER_num(ciphers); ++i) {
    list.append(SSL_CIPHER_get_name(sk_SSL_CIPHER_value(ciphers, i))).append(":");
  }
  if (list.empty()) list = "HIGH:!EXPORT:!LOW:!SSLv2:!aNULL:!eNULL:";
  return list + "!DES:!3DES:!RC2:!IDEA";
}

// A certificate's file gives only the certificate itself. Its issuers, which a peer needs as far as
// the root, come from the system's folder of certificates: once, and not in each handshake.
static void AddIntermediates(SSL_CTX* context) {
  SSL_CTX_set_mode(context, SSL_MODE_NO_AUTO_CHAIN);
  const Owned<X509_STORE> store(X509_STORE_new());
  X509_LOOKUP* folder =
      store ? X509_STORE_add_lookup(store.get(), X509_LOOKUP_hash_dir()) : nullptr;
  if (folder && X509_LOOKUP_add_dir(folder, nullptr, X509_FILETYPE_DEFAULT) == 1 &&
      SSL_CTX_set1_chain_cert_store(context, store.get()) == 1) {
    SSL_CTX_build_cert_chain(context,
                             SSL_BUILD_CHAIN_FLAG_IGNORE_ERROR | SSL_BUILD_CHAIN_FLAG_NO_ROOT);
  }
  ERR_clear_error();  // an issuer that isn't there may still be known to the peer
}

static uint32_t Create(const SSL_METHOD* method, VCertificate* certificate, Owned<SSL_CTX>& out) {
  Owned<SSL_CTX> context(SSL_CTX_new(method));
  if (!context) return ENOMEM;
  if (SSL_CTX_set_cipher_list(context.get(), GetCipherList(context.get()).c_str()) != 1) {
    return msg::SslNoValidCiphers;
  }
  if (certificate && (SSL_CTX_use_certificate(context.get(), certificate->GetX509()) != 1 ||
                      SSL_CTX_use_PrivateKey(context.get(), certificate->GetPrivateKey()) != 1 ||
                      SSL_CTX_check_private_key(context.get()) != 1)) {
    return msg::CertificateNotForSsl;
  }
  if (certificate) AddIntermediates(context.get());
  // A read then ends with each record, and never takes what follows for the next one.
  SSL_CTX_clear_mode(context.get(), SSL_MODE_AUTO_RETRY);
  out = std::move(context);
  return 0;
}

// A key that the master handed down would open the recorded sessions of its whole lifetime.
static bool RenewTicketKey(SSL_CTX* context) {
  uint8_t key[80];
  const bool renewed = RAND_priv_bytes(key, sizeof key) == 1 &&
                       SSL_CTX_set_tlsext_ticket_keys(context, key, sizeof key) == 1;
  OPENSSL_cleanse(key, sizeof key);
  return renewed;
}

uint32_t SslContexts::GetForServer(VCertificate* certificate, uint32_t flags, Owned<SSL_CTX>& out) {
  if (!certificate) return msg::CertificateNotForSsl;
  ServerContext& server = certificate->server_;
  if (!server.context) {
    if (const uint32_t id = Create(TLS_server_method(), certificate, server.context)) return id;
  }
  SSL_CTX* context = server.context.get();
  if ((flags & tls_flag::kRequestClientCertificate) && !server.hasTrustStore) {
    if (SSL_CTX_set_default_verify_paths(context) != 1) return msg::SslVerifyPathsNotSet;
    server.hasTrustStore = true;
  }
  if (const pid_t process = getpid(); server.ticketKeyOwner != process) {
    if (!RenewTicketKey(context)) return msg::SslNegotiationIncomplete;
    server.ticketKeyOwner = process;
  }
  out = Share(context);
  return 0;
}

uint32_t SslContexts::CreateForClient(VCertificate* certificate, uint32_t flags,
                                      Owned<SSL_CTX>& out) {
  if (const uint32_t id = Create(TLS_client_method(), certificate, out)) return id;
  if ((flags & tls_flag::kVerifyNone) || SSL_CTX_set_default_verify_paths(out.get()) == 1) return 0;
  out.reset();
  return msg::SslVerifyPathsNotSet;
}

Owned<SSL_CTX> Share(SSL_CTX* context) {
  SSL_CTX_up_ref(context);
  return Owned<SSL_CTX>(context);
}

}  // namespace OpenSSL
