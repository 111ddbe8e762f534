#pragma once

#include "Library/VUtils/text/VBasicString.h"

// What log records hold of a text that somebody sent who isn't logged in. Each attempt makes
// several of them, and whole texts would let him fill the disk.
template <class Char>
VBasicString<Char> CutForLog(const VBasicString<Char>& text, size_t keptLength = 64) {
  if (text.length() <= keptLength) return text;
  VBasicString<Char> cut = text.Left(keptLength);
  cut.Append("...");
  return cut;
}
