#pragma once

#include <initializer_list>

#include "Library/VUtils/objects/IBuffer.h"
#include "Library/VUtils/objects/VArray.h"
#include "Library/VUtils/text/VBasicString.h"

// A list of texts: the value of every configuration item that holds several.
class VStringArray : public VArray<VUnicodeString> {
 public:
  VStringArray() = default;
  VStringArray(const wchar_t* const* texts, size_t count);
  VStringArray(std::initializer_list<const wchar_t*> texts)
      : VStringArray(texts.begin(), texts.size()) {}

  // 0 when both hold the same texts in the same order, else 1.
  int Compare(const VStringArray& other) const;
  bool operator==(const VStringArray& other) const { return Compare(other) == 0; }

  // Index of the first equal element, npos when none.
  static constexpr size_t npos = VUnicodeString::npos;
  size_t Find(const wchar_t* text) const;
  size_t FindNoCase(const wchar_t* text) const;

  // As bytes: big-endian lengths, characters as little-endian 32-bit units. Deserialize leaves an
  // empty list when the bytes are not consistent.
  bool Serialize(IBuffer* buffer) const;    // no program calls this yet
  bool Deserialize(const IBuffer* buffer);  // no program calls this yet
};
