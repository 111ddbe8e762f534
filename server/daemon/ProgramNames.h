#pragma once

#include "Library/VUtils/text/VBasicString.h"

// The names that this program uses in its logs and tells its clients, and the path of its
// configuration. DaemonMain sets them.
const VUnicodeString& GetProductName();      // «Tervox»
const VUnicodeString& GetApplicationName();  // «TervoxFTPS»
void SetApplicationName(const wchar_t* name);
const VUnicodeString& GetConfigPath();  // absolute, with the links of its folder resolved
void SetConfigPath(const VUnicodeString& path);
