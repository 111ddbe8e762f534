#pragma once

#include "Library/VUtils/text/VBasicString.h"

// Cuts a text from a client that isn't logged in, for the log. Each attempt writes several records,
// and with whole texts a client could fill the disk.
template <class Char>
VBasicString<Char> CutForLog(const VBasicString<Char>& text, size_t keptLength = 64) {
  if (text.length() <= keptLength) return text;
  VBasicString<Char> cut = text.Left(keptLength);
  cut.Append("...");
  return cut;
}
