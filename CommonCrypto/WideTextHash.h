#pragma once

#include "Library/VUtils/text/VBasicString.h"

// SHA-1 of the text as UTF-32LE, in 40 lower-case hexadecimal digits. A secure string.
VUnicodeString HashWideTextSha1(std::wstring_view text);
