/*
 * Gives each OpenSSL type that Owned holds its matching free call, and turns OpenSSL's error queue
 * and memory BIOs into strings.
 */
#include "OpenSSL/Owned.h"

#include <openssl/err.h>
#include <openssl/pkcs12.h>
#include <openssl/ssl.h>

#include "Library/VUtils/text/Encoding.h"

namespace OpenSSL {

// clang-format off
void Free::operator()(BIGNUM* number) const { BN_free(number); }
// Frees this one BIO, not others chained to it.
void Free::operator()(BIO* bio) const { BIO_free(bio); }
void Free::operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
void Free::operator()(PKCS12* container) const { PKCS12_free(container); }
void Free::operator()(SSL* ssl) const { SSL_free(ssl); }
void Free::operator()(SSL_CTX* context) const { SSL_CTX_free(context); }
void Free::operator()(SSL_SESSION* session) const { SSL_SESSION_free(session); }
void Free::operator()(X509* certificate) const { X509_free(certificate); }
void Free::operator()(X509_REQ* request) const { X509_REQ_free(request); }
// clang-format on

VString TakeErrorText() {
  char text[512];
  // The oldest error, cut to 511 characters if longer. An empty queue gives code 0, which also
  // yields a text.
  ERR_error_string_n(ERR_get_error(), text, sizeof text);
  ERR_clear_error();
  return text;
}

VUnicodeString GetPrintedText(BIO* memory) {
  char* bytes = nullptr;
  // The bytes stay the BIO's and have no terminator.
  const long length = BIO_get_mem_data(memory, &bytes);
  VUnicodeString text;
  if (length > 0) VUTF8ToUnicode(text, bytes, length);
  return text;
}

}  // namespace OpenSSL
