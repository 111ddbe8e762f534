#pragma once

#include <cstddef>
#include <cstdint>

#include "Library/VUtils/text/VBasicString.h"

// Sixteen bytes a line, as numbers and as characters: «00000016 | 41 25 0a ... A..». It never holds
// a '%', so it can stand in a format.
VUnicodeString FormatHexDump(const uint8_t* data, size_t length, bool withOffsets,
                             const wchar_t* lineEnd = L"\n");
