#pragma once

#include "Library/VUtils/text/VBasicString.h"

// What stands in a configuration file. Whoever checks it and uses it later keeps it meanwhile, for
// the file may have changed.
struct ConfigText {
  static ConfigText Read(const VUnicodeString& path);

  VUnicodeString path;  // for messages
  VString text;
  uint32_t error = 0;  // why the file couldn't be read
};
