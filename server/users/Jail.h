#pragma once

#include <string>

#include "Library/VUtils/system/VFile.h"

// The home of a chrooted user, as the root folder of the user's programs. The user can write
// to it, so nothing in it is to be trusted.
class Jail {
 public:
  // Opens the folder, and keeps it open, so that no automounter unmounts its disk. Follows a link
  // only if nobody but root can have put it there, as the home may lie in another user's folder.
  // False with the cause in errno.
  bool Open(const std::string& home);
  bool IsOpen() const { return folder_.IsOpen(); }
  void Close() { (void)folder_.Close(); }
  // Called in a forked child, as root. False with the cause in errno.
  bool Enter() const;

 private:
  bool Hold(int descriptor);

  VFile folder_;
};
