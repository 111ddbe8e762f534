#pragma once

#include <optional>
#include <vector>

#include "ssh/pkcs11/CryptokiError.h"

namespace SSH2 {

using TokenBytes = std::vector<uint8_t>;

// Searches and reads in a session that Pkcs11Private has opened, and will close.
struct TokenSession {
  // Up to `most` objects of that class; with an `id`, only those that have it.
  bool FindObjects(cryptoki::ObjectClass kind, const TokenBytes* id, size_t most,
                   std::vector<cryptoki::Number>& out, VReportMessageParams& error) const;
  // A certificate and its two keys share their identifier. To find none is a failure too.
  std::optional<cryptoki::Number> FindKeyObject(cryptoki::ObjectClass kind, const TokenBytes& id,
                                                VReportMessageParams& error) const;
  bool ReadAttribute(cryptoki::Number object, cryptoki::AttributeType type, TokenBytes& out,
                     VReportMessageParams& error) const;

  const cryptoki::Functions* functions = nullptr;
  cryptoki::Number handle = cryptoki::kNoSession;
  const ObjectSteps* steps = &kTokenObjectSteps;  // by which errors name the failed call
};

}  // namespace SSH2
