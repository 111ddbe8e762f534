#pragma once

#include <dirent.h>
#include <sys/stat.h>

#include <memory>

// A directory that a walk through a tree has open, and the names in it. A tree may have many small
// ones: this takes fewer system calls for each than readdir(3).
class OpenFolder {
 public:
  // Takes over the descriptor. One that is -1 keeps the last error.
  explicit OpenFolder(int descriptor) : descriptor_(descriptor) {}
  ~OpenFolder();  // keeps the last error
  OpenFolder(const OpenFolder&) = delete;
  OpenFolder& operator=(const OpenFolder&) = delete;

  explicit operator bool() const { return descriptor_ != -1; }
  int GetDescriptor() const { return descriptor_; }

  // Without "." and "..". Null at the end, with the last error 0, and where reading fails. It is
  // there until the next call.
  const dirent64* Next();
  bool IsEmpty();  // of one that was just opened
  void Rewind();
  // S_IFMT of the entry itself; a file if nobody can tell.
  mode_t GetType(const dirent64& entry) const;

 private:
  bool Read();
  const dirent64* Take();

  const int descriptor_;
  std::unique_ptr<char[]> entries_;
  size_t size_ = 0, next_ = 0;
};
