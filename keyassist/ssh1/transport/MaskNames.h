#pragma once

#include <span>

#include "Library/VUtils/text/VBasicString.h"

namespace SSH1 {

// The names of the bits that are set, joined by ", ". Bits without a name are left out.
inline VString JoinMaskNames(uint32_t mask, std::span<const char* const> names) {
  VString text;
  for (size_t bit = 0; bit < names.size(); ++bit) {
    if (!names[bit] || !(mask >> bit & 1)) continue;
    if (!text.IsEmpty()) text += ", ";
    text += names[bit];
  }
  return text;
}

}  // namespace SSH1
