#pragma once

#include <string>

#include "Library/VUtils/system/VFile.h"

// The home of a confined user, as the root of the user's programs. The user can write there, so
// nothing in it is to be trusted.
class Jail {
 public:
  // Keeps the folder open, and so its disk mounted. Only links that root has made are followed, as
  // the folder may lie in another user's. False with an errno.
  bool Open(const std::string& home);
  bool IsOpen() const { return folder_.IsOpen(); }
  void Close() { (void)folder_.Close(); }
  // In a forked child, as root. False with an errno.
  bool Enter() const;

 private:
  bool Hold(int descriptor);

  VFile folder_;
};
