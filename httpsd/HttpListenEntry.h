#pragma once

#include "OpenSSL/VCertificate.h"

enum class HttpListenerKind { Files, CalDav, Redirect };

// What is served at one listen address.
struct HttpListenEntry {
  HttpListenerKind kind = HttpListenerKind::Files;
  bool isTls = false;
  CertificatePointer certificate{};  // may be null

  // Where a redirect leads.
  VString httpsAddress{};  // as configured
  VUnicodeString redirectHost{};
  uint16_t httpsPort = 0;
};
