#pragma once

#include <string>

#include "Library/VUtils/system/VFile.h"

// An answer that must be whole before its first byte is sent. A long one waits in a temporary file
// that has no name. What that file can't take stays in memory.
class SpooledText {
 public:
  void Append(std::string_view text);
  size_t GetLength() const { return spooled_ + rest_.size(); }
  // At most `count` bytes. None at the end, and when the file can't be read.
  std::string Read(size_t offset, size_t count);

 private:
  bool Spool();

  VFile file_;
  size_t spooled_ = 0;
  std::string rest_;  // follows the file's bytes
  bool maySpool_ = true;
};
