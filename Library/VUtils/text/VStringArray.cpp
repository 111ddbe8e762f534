/*
 * Keeps a list of wide strings with linear lookups and a flat byte form. Serialize writes a
 * four-byte total, then for each text its length in bytes, again in four bytes, and its
 * characters; Deserialize reads the same layout back. Lengths are big-endian, while characters
 * keep their memory form. The list "ab", "" gives a total of 16 and the lengths 8 and 0.
 */
#include "Library/VUtils/text/VStringArray.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>

static_assert(std::endian::native == std::endian::little && sizeof(wchar_t) == 4,
              "Lists are stored with the characters as they stand in memory");

static constexpr size_t kLengthSize = 4;

static bool AppendLength(IBuffer* buffer, size_t length, size_t extra) {
  uint8_t bytes[kLengthSize];
  for (size_t i = 0; i < kLengthSize; ++i) {
    bytes[i] = static_cast<uint8_t>(length >> (24 - 8 * i));
  }
  return buffer->Append(bytes, kLengthSize, extra);
}

static size_t ReadLength(const uint8_t* bytes) {
  // The casts widen a byte before it is shifted; as an int, a first byte of 128 or more would come
  // out negative and widen to a huge size.
  return size_t{bytes[0]} << 24 | size_t{bytes[1]} << 16 | size_t{bytes[2]} << 8 | bytes[3];
}

VStringArray::VStringArray(const wchar_t* const* texts, size_t count) {
  for (size_t i = 0; i < count; ++i) Add(texts[i]);
}

int VStringArray::Compare(const VStringArray& other) const {
  return std::ranges::equal(*this, other) ? 0 : 1;
}

size_t VStringArray::Find(const wchar_t* text) const {
  for (size_t i = 0; i < GetCount(); ++i) {
    if ((*this)[i] == text) return i;
  }
  return npos;
}

size_t VStringArray::FindNoCase(const wchar_t* text) const {
  for (size_t i = 0; i < GetCount(); ++i) {
    if ((*this)[i].CompareNoCase(text) == 0) return i;
  }
  return npos;
}

bool VStringArray::Serialize(IBuffer* buffer) const {
  if (!buffer) return false;
  size_t total = 0;
  for (const VUnicodeString& text : *this) total += kLengthSize + text.length() * sizeof(wchar_t);
  // No single length exceeds the total, so this one test keeps them all within four bytes.
  if (total > std::numeric_limits<uint32_t>::max()) return false;

  if (!AppendLength(buffer, total, total)) return false;
  for (const VUnicodeString& text : *this) {
    const size_t length = text.length() * sizeof(wchar_t);
    if (!AppendLength(buffer, length, length)) return false;
    if (length > 0 && !buffer->Append(text.c_str(), length)) return false;
  }
  return true;
}

bool VStringArray::Deserialize(const IBuffer* buffer) {
  RemoveAll();
  if (!buffer || buffer->GetDataLength() < kLengthSize) return false;
  const auto* at = static_cast<const uint8_t*>(buffer->GetData());
  size_t left = ReadLength(at);
  if (left > buffer->GetDataLength() - kLengthSize) return false;
  at += kLengthSize;

  // Filled apart, so that a malformed length leaves this list empty rather than half read.
  VStringArray texts;
  while (left > 0) {
    if (left < kLengthSize) return false;
    const size_t length = ReadLength(at);
    at += kLengthSize;
    left -= kLengthSize;
    if (length > left) return false;

    const size_t count = length / sizeof(wchar_t);
    VUnicodeString text;
    // The source need not be aligned for wchar_t, so the characters are copied as bytes.
    memcpy(text.GetBuffer(count), at, count * sizeof(wchar_t));
    text.SetLength(count);
    texts.Add(std::move(text));
    at += length;
    left -= length;
  }
  *this = std::move(texts);
  return true;
}
