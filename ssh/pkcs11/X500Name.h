#pragma once

#include <optional>

#include "ssh/keys/DerCursor.h"

namespace SSH2 {

// The subject or the issuer of a certificate.
struct X500Name {
  // Nothing for bytes that are no name. The text ends before a part that can't be read.
  static std::optional<X500Name> Parse(DerCursor::Bytes der);

  // The most telling part, or else the whole text. No program calls this yet.
  const VUnicodeString& GetDisplayName() const;
  bool Equals(std::wstring_view other) const { return text.CompareNoCase(other) == 0; }

  VUnicodeString text;  // «C=US, O="Unit A, Lab", CN=ann»
  VUnicodeString commonName, alternativeName, organization, unit, email;
  bool isWhole = false;  // the text has every part
};

}  // namespace SSH2
