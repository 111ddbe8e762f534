#pragma once

#include <chrono>

#include "Library/VUtils/system/VFile.h"
#include "Library/VUtils/text/VBasicString.h"

// A file that is written beside another one, the target, and then replaces it at once: readers see
// the old content or the new one. Only one process can have this file, so only that one changes the
// target. It is deleted with this object unless it was moved. If a process was killed, the next one
// takes its file over.
class ReplacementFile {
 public:
  explicit ReplacementFile(const VUnicodeString& path) : path_(path) {}
  ~ReplacementFile();
  ReplacementFile(const ReplacementFile&) = delete;
  ReplacementFile& operator=(const ReplacementFile&) = delete;

  const VUnicodeString& GetPath() const { return path_; }

  // Creates the file, empty and for its owner alone. Waits while another process has it. If that
  // takes too long, the last error is EEXIST.
  bool Create(std::chrono::milliseconds longestWait);
  // A new descriptor for writing the file from its beginning. The caller closes it.
  int Reopen() const;
  bool MoveTo(const VUnicodeString& target);

 private:
  bool Take();
  bool IsStillAtPath() const;

  VUnicodeString path_;
  VFile file_;  // which is locked
  bool isOurs_ = false;
};
