#pragma once

#include <string>

#include "Library/VUtils/system/VFile.h"

// The home of a confined user, as the root of the user's programs. The user can write there, so
// nothing in it is to be trusted.
class Jail {
 public:
  // Opens the folder, and keeps it open, so that no automounter unmounts its disk. Follows only
  // links of root's, as the folder may lie in another user's. False with the cause in errno.
  bool Open(const std::string& home);
  bool IsOpen() const { return folder_.IsOpen(); }
  void Close() { (void)folder_.Close(); }
  // Called in a forked child, as root. False with the cause in errno.
  bool Enter() const;

 private:
  bool Hold(int descriptor);

  VFile folder_;
};
