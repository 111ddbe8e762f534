#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"

namespace SSH2 {

// Offered by public keys that are X.509 certificates (found with dynamic_cast). What fails leaves
// its reason as the key's last error.
class ICertificate {
 public:
  virtual ~ICertificate() = default;
  virtual bool GetSubject(VUnicodeString& out) = 0;
  virtual bool GetIssuer(VUnicodeString& out) = 0;
  virtual bool GetSerialNumber(VUnicodeString& out) = 0;
  virtual bool IsInValidityPeriod() = 0;
};

}  // namespace SSH2
