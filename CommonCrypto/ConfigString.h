#pragma once

#include <string_view>

#include "CommonCrypto/IRandomSource.h"
#include "Library/VUtils/text/VBasicString.h"

// Secrets enciphered as text with the installation's two keys: so far only the PINs of tokens. The
// format carries no check value: other keys or another mode give meaningless text.

// The Blowfish variant, agreed between writer and reader. Blockwise is little-endian, too, and uses
// all 32 bytes of each key; the others use 16.
enum class ConfigStringMode { Default = 0, Blockwise = 1, LittleEndian = 2 };

// Where an installation keeps its keys, if it has any. The SSH library reads them when it starts.
inline constexpr wchar_t kConfigStringKeysPath[] = L"/usr/local/etc/tervox_string_keys";

// Reads the two keys, 32 bytes each, from the first 64 bytes of a file. False with the last error.
// Until it succeeds, the process uses random keys of its own, which read no other process's texts.
bool SetConfigStringKeys(const wchar_t* path);

// A null source stands for the system's. False when the source fails.
bool EncipherConfigString(VUnicodeString& out, std::wstring_view plain,
                          IRandomSource* source = nullptr,
                          ConfigStringMode mode = ConfigStringMode::Default);

// Also reads texts of 16-bit units («u») and of the locale's characters (no prefix), which other
// programs write. A malformed text gives an empty one. The result is a secure string. No program
// calls this yet.
VUnicodeString DecipherConfigString(std::wstring_view text,
                                    ConfigStringMode mode = ConfigStringMode::Default);
