#pragma once

#include <map>
#include <variant>
#include <vector>

#include "Library/VUtils/system/VTextFile.h"
#include "Library/VUtils/text/VStringArray.h"

// The values of one key of the settings store, and the form of their file. Each value is a line;
// lists and bytes go on over the next lines:
//
//   D:"Port"=00000016
//   S:"User Shell"=/bin/sh
//   Z:"Chroot Users"=00000002        the count, then a line for each item
//    ann
//    bob
//   B:"Seed"=00000003                the count, then up to 32 bytes a line
//    0a ff 00
//
// The alternatives are in the order of ProfileValueType.
using IniValue = std::variant<uint32_t, VUnicodeString, std::vector<uint8_t>, VStringArray>;
using IniValues = std::map<VUnicodeString, IniValue>;

// The format has no escapes: text with a line break, and names with a quote, have no form in it.
bool IsIniStorable(const VUnicodeString& name, const IniValue& value);

VUnicodeString FormatIniValues(const IniValues& values);

// Adds the entries of a file up to its end or the first invalid one. Answers the number of the
// invalid line, or 0 if all was read. Blank lines are valid only at the end of the file.
uint32_t ReadIniValues(VTextFile& file, IniValues& out);
