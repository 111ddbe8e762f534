#pragma once

#include "Library/VUtils/text/VBasicString.h"

// How this program calls itself to peers and in its logs; set before anything else.
const VUnicodeString& GetProductName();  // «Tervox»
const VUnicodeString& GetApplicationName();
void SetApplicationName(const wchar_t* name);
const VUnicodeString& GetConfigPath();  // canonical
void SetConfigPath(const VUnicodeString& path);
