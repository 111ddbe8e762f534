#pragma once

#include <cstdint>
#include <type_traits>

#include "Library/VUtils/text/VBasicString.h"

// The sum of a text's characters, wrapping at 32 bits. Bytes count as signed.
template <class C>
int32_t VHashString(const VBasicString<C>& text) {
  uint32_t sum = 0;
  for (const C ch : std::basic_string_view<C>(text)) {
    sum += static_cast<uint32_t>(static_cast<std::make_signed_t<C>>(ch));
  }
  return static_cast<int32_t>(sum);
}
