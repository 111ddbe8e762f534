#pragma once

#include "Library/VUtils/text/FormatText.h"

// Adds to the process's trace file, "/tmp/MarvossTrace" and a number, which only its owner may
// read: it holds decrypted packets. The text brings its own line ends.
void WriteDebugTrace(const std::wstring& text);

template <class... Arguments>
void DebugTrace(const wchar_t* format, const Arguments&... arguments) {
  WriteDebugTrace(VFormatText(0, format, arguments...));
}
