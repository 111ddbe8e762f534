#pragma once

#include "Library/VUtils/system/VTime.h"

// The file of primes that group exchanges need. Without one the server doesn't offer them.
class PrimesFile {
 public:
  explicit PrimesFile(const VUnicodeString& path) : path_(path) {}

  void Load(const VString& kexMethods);  // at the start; the configured methods
  void Refresh();                        // when it has changed since

 private:
  VFileTime GetTime() const;
  void Read();

  const VUnicodeString path_;
  VFileTime time_ = 0;  // of what was read last; 0: there is no file
};
