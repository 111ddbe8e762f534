#include "OpenSSL/SslContexts.h"

#include <openssl/err.h>
#include <openssl/rand.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <unistd.h>

#include <string_view>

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

static X509* FindIssuer(const VCertificate& certificate, X509* issued) {
  for (const Owned<X509>& candidate : certificate.GetIssuers()) {
    if (X509_check_issued(candidate.get(), issued) == X509_V_OK) return candidate.get();
  }
  return nullptr;
}

// A peer needs the issuers as far as the root.
static void AddIntermediates(SSL_CTX* context, const VCertificate& certificate) {
  constexpr int kLongestChain = 10;  // issuers may have issued each other
  SSL_CTX_set_mode(context, SSL_MODE_NO_AUTO_CHAIN);
  X509* last = certificate.GetX509();
  for (int i = 0; i < kLongestChain && X509_self_signed(last, /*verify_signature=*/0) != 1; ++i) {
    last = FindIssuer(certificate, last);
    if (!last || X509_self_signed(last, 0) == 1) break;
    if (SSL_CTX_add1_chain_cert(context, last) != 1) break;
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
  if (certificate) AddIntermediates(context.get(), *certificate);
  // A read then ends with each record, and not behind the last one: after ShutdownSsl, clear text
  // may follow.
  SSL_CTX_clear_mode(context.get(), SSL_MODE_AUTO_RETRY);
  out = std::move(context);
  return 0;
}

// If all processes had the master's ticket key, it would decipher all traffic that an eavesdropper
// has captured during the master's lifetime.
static bool RenewTicketKey(SSL_CTX* context) {
  uint8_t key[80];
  const bool renewed = RAND_priv_bytes(key, sizeof key) == 1 &&
                       SSL_CTX_set_tlsext_ticket_keys(context, key, sizeof key) == 1;
  OPENSSL_cleanse(key, sizeof key);
  return renewed;
}

// By the client's application protocols (ALPN). Few clients of other protocols offer any.
static int RefuseHttp(SSL*, const uint8_t**, uint8_t*, const uint8_t* names, unsigned size, void*) {
  for (unsigned at = 0; at < size; at += 1 + names[at]) {
    const std::string_view name(reinterpret_cast<const char*>(names + at + 1), names[at]);
    if (name.starts_with("http") || name.starts_with("h2")) return SSL_TLSEXT_ERR_ALERT_FATAL;
  }
  return SSL_TLSEXT_ERR_NOACK;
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
  if (flags & tls_flag::kRefuseHttp) SSL_CTX_set_alpn_select_cb(context, RefuseHttp, nullptr);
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
