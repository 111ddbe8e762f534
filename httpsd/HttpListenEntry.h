#pragma once

#include "OpenSSL/VCertificate.h"

enum class HttpListenerKind { Files, CalDav, Redirect };  // no setting asks for CalDav yet

// What is served at one listen address.
struct HttpListenEntry {
  HttpListenerKind kind = HttpListenerKind::Files;
  bool isTls = false;
  CertificatePointer certificate{};  // null if none is configured

  // A Redirect sends clients to `redirectHost` and `httpsPort`. It is opened only if the server
  // listens on `httpsAddress`, the HTTPS address as configured.
  VString httpsAddress{};
  VUnicodeString redirectHost{};
  uint16_t httpsPort = 0;
};
