#pragma once

#include <optional>

#include "Library/VUtils/text/VBasicString.h"

namespace SSH2 {

enum class GssapiDelegation { None, Limited, Full };

// What the owner of a transport decides about GSSAPI. A transport whose configuration object isn't
// one of these offers no GSSAPI key exchange.
class IGssapiControl {
 public:
  virtual ~IGssapiControl() = default;
  virtual GssapiDelegation GetDelegation() = 0;  // of a client's credentials to the server
  // A pattern for the server's name: the caller replaces $(HOST), $(PORT) and $(FQDN) in it. None:
  // the user cancelled.
  virtual std::optional<VUnicodeString> GetServicePrincipalName() = 0;
};

}  // namespace SSH2
