#pragma once

#include "OpenSSL/VCertificate.h"

enum class HttpListenerKind { Files, CalDav, Redirect };

// What is served at one listen address.
struct HttpListenEntry {
  HttpListenerKind kind = HttpListenerKind::Files;
  bool isTls = false;
  CertificatePointer certificate{};  // null if none is configured

  // Where a Redirect leads.
  VString httpsAddress{};  // as configured
  VUnicodeString redirectHost{};
  uint16_t httpsPort = 0;
};
