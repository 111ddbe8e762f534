#pragma once

#include "Library/VUtils/system/VTime.h"

// The file of primes for the key exchanges that let the client choose a group's size (RFC 4419):
// the administrator's own, or else OpenSSH's. Without a file the server doesn't offer these
// exchanges.
class PrimesFile {
 public:
  explicit PrimesFile(const VUnicodeString& own) : own_(own), path_(own) {}

  // Called while the daemon starts. A missing file is a warning if `kexMethods` lists the exchange
  // with SHA-1, else a debug message.
  void Load(const VString& kexMethods);
  void Refresh();  // follows changes of the file

 private:
  VFileTime Find();  // returns when the file was last written, or 0 without one
  void Read();

  const VUnicodeString own_;
  VUnicodeString path_;  // of the file that Find has found
  VFileTime time_ = 0;   // when that file was last written; 0 without a file
};
