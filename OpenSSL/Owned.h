#pragma once

#include <openssl/types.h>

#include <memory>

#include "Library/VUtils/text/VBasicString.h"

struct X509_req_st;
struct ssl_session_st;
struct PKCS12_st;

namespace OpenSSL {

struct Free {
  void operator()(BIGNUM* number) const;
  void operator()(BIO* bio) const;
  void operator()(EVP_PKEY* key) const;
  void operator()(PKCS12_st* container) const;
  void operator()(SSL* ssl) const;
  void operator()(SSL_CTX* context) const;
  void operator()(ssl_session_st* session) const;
  void operator()(X509* certificate) const;
  void operator()(X509_req_st* request) const;
};

// One reference to an object of OpenSSL's.
template <class T>
using Owned = std::unique_ptr<T, Free>;

// The text of the first error in OpenSSL's queue, which is empty afterwards.
VString TakeErrorText();
// What was printed into a memory BIO, in UTF-8.
VUnicodeString GetPrintedText(BIO* memory);

}  // namespace OpenSSL
