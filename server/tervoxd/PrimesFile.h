#pragma once

#include "Library/VUtils/system/VTime.h"

// The file of primes that group exchanges need: the administrator's own, or else OpenSSH's. Without
// one the server doesn't offer them.
class PrimesFile {
 public:
  explicit PrimesFile(const VUnicodeString& own) : own_(own), path_(own) {}

  void Load(const VString& kexMethods);  // at the start; the configured methods
  void Refresh();                        // when it has changed since

 private:
  VFileTime Find();
  void Read();

  const VUnicodeString own_;
  VUnicodeString path_;  // of the one that is there
  VFileTime time_ = 0;   // of what was read last; 0: there is no file
};
