#pragma once

#include <cstdio>
#include <string_view>

#include "Library/VUtils/text/FormatText.h"

// Text for the standard streams. Each call writes all of it at once, also where another process
// made the stream non-blocking, and leaves nothing in the stream's buffer. False when it can't be
// written.
bool VWriteStdout(const char* text);
bool VWriteStdout(const wchar_t* text);
bool VWriteStderr(const char* text);
bool VWriteStderr(const wchar_t* text);
bool VWriteStream(FILE* stream, std::string_view text);
bool VWriteStream(FILE* stream, std::wstring_view text);

// Formatted as FormatText.h describes. The result counts the characters.
template <class... Arguments>
size_t VPrintStdout(const wchar_t* format, const Arguments&... arguments) {
  const std::wstring text = VFormatText(0, format, arguments...);
  VWriteStream(stdout, text);
  return text.size();
}
template <class... Arguments>
size_t VPrintStderr(const wchar_t* format, const Arguments&... arguments) {
  const std::wstring text = VFormatText(0, format, arguments...);
  VWriteStream(stderr, text);
  return text.size();
}
