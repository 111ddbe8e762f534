#pragma once

#include "Library/VUtils/text/VBasicString.h"

// What stands in a configuration file. A caller that checks it first and uses it later keeps this
// text: the file may have changed.
struct ConfigText {
  static ConfigText Read(const VUnicodeString& path);

  VUnicodeString path;  // for messages
  VString text;
  uint32_t error = 0;  // why the file couldn't be read
};
