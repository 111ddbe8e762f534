#pragma once

#include <array>
#include <compare>
#include <cstdint>

#include "Library/VUtils/text/VBasicString.h"

// Stands for a user or group of the internal database, also after a change of its name:
// «S-1-3506335685-1-2-3-4». An empty text is the absent identifier, which comes before all others.
class VSecurityIdentifier {
 public:
  VSecurityIdentifier() = default;
  explicit VSecurityIdentifier(const VUnicodeString& text) : text_(text) {}

  static VSecurityIdentifier FromAuthority(uint64_t authority,
                                           const std::array<uint32_t, 4>& subAuthorities);
  static VSecurityIdentifier FromGuid(const std::array<uint8_t, 16>& guid);
  static VSecurityIdentifier NewUnique();

  bool IsAbsent() const { return text_.IsEmpty(); }
  const VUnicodeString& GetText() const { return text_; }

  std::strong_ordering operator<=>(const VSecurityIdentifier& other) const = default;

 private:
  VUnicodeString text_;
};
