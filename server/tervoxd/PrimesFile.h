#pragma once

#include "Library/VUtils/system/VTime.h"

// The file of primes for the key exchanges that let the client choose a group's size (RFC 4419):
// the administrator's own, or else OpenSSH's. Without a file the server doesn't offer these
// exchanges.
class PrimesFile {
 public:
  explicit PrimesFile(const VUnicodeString& own) : own_(own), path_(own) {}

  // Called while the daemon starts. A missing file is a warning if `kexMethods` need one.
  void Load(const VString& kexMethods);
  void Refresh();  // loads the file again if it has changed

 private:
  VFileTime Find();  // sets path_; returns when the file was last written, or 0 without one
  void Read();

  const VUnicodeString own_;
  VUnicodeString path_;  // of the file that was found
  VFileTime time_ = 0;   // when the loaded file was last written; 0 without a file
};
