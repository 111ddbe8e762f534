/*
 * Ties each protocol flag to a printable name and to the OpenSSL option that switches that version
 * off, and joins the flags into masks.
 */
#pragma once

#include <openssl/ssl.h>

#include "OpenSSL/ISslSocket.h"

namespace OpenSSL {

struct ProtocolVersion {
  uint32_t flag;
  const char* name;
  // These bits exclude: a version can be negotiated only while its option is not set.
  uint64_t disablingOption;
};

// The oldest first.
inline constexpr ProtocolVersion kProtocolVersions[] = {
    {tls_flag::kProtocolSsl3, "SSLv3", SSL_OP_NO_SSLv3},
    {tls_flag::kProtocolTls10, "TLSv1.0", SSL_OP_NO_TLSv1},
    {tls_flag::kProtocolTls11, "TLSv1.1", SSL_OP_NO_TLSv1_1},
    {tls_flag::kProtocolTls12, "TLSv1.2", SSL_OP_NO_TLSv1_2},
    {tls_flag::kProtocolTls13, "TLSv1.3", SSL_OP_NO_TLSv1_3},
};

inline constexpr uint32_t kOldProtocols =
    tls_flag::kProtocolSsl3 | tls_flag::kProtocolTls10 | tls_flag::kProtocolTls11;
inline constexpr uint32_t kAllProtocols =
    kOldProtocols | tls_flag::kProtocolTls12 | tls_flag::kProtocolTls13;

}  // namespace OpenSSL
