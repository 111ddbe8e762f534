#pragma once

#include "Library/VUtils/text/VBasicString.h"

// What stands in a configuration file. A caller that first checks a file and then uses it keeps
// this text, as the file may change in between.
struct ConfigText {
  static ConfigText Read(const VUnicodeString& path);

  VUnicodeString path;  // for messages
  VString text;
  uint32_t error = 0;  // why the file couldn't be read
};
