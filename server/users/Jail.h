#pragma once

#include <string>

#include "Library/VUtils/system/VFile.h"

// The home of a confined user, as the root of his programs. It is his own folder: he may write to
// whatever they find there.
class Jail {
 public:
  // Keeps the folder open, and so its disk mounted. Of links on the way only root's are followed:
  // the folder may lie in somebody else's. False with an errno.
  bool Open(const std::string& home);
  bool IsOpen() const { return folder_.IsOpen(); }
  void Close() { (void)folder_.Close(); }
  // In a forked child, as root. False with an errno.
  bool Enter() const;

 private:
  bool Hold(int descriptor);

  VFile folder_;
};
