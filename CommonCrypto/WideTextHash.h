#pragma once

#include "Library/VUtils/text/VBasicString.h"

// SHA-1 of the text as UTF-32LE, in 40 lower-case hexadecimal digits. A secure string.
// No program uses this yet, only its tests.
VUnicodeString HashWideTextSha1(std::wstring_view text);
