#pragma once

#include <dirent.h>
#include <sys/stat.h>

#include <memory>

// A directory that is read during a walk through a tree. A tree may have many small ones, and this
// takes fewer system calls for each than readdir(3).
class OpenFolder {
 public:
  // Owns the descriptor. If that is -1, the last error stays.
  explicit OpenFolder(int descriptor) : descriptor_(descriptor) {}
  ~OpenFolder();  // keeps the last error
  OpenFolder(const OpenFolder&) = delete;
  OpenFolder& operator=(const OpenFolder&) = delete;

  explicit operator bool() const { return descriptor_ != -1; }
  int GetDescriptor() const { return descriptor_; }

  // The next entry but "." and ".."; null at the end, with the last error 0, and if reading fails.
  // It is valid until the next call.
  const dirent64* Next();
  // The type of the entry itself, such as S_IFDIR; S_IFREG if the system can't tell.
  mode_t GetType(const dirent64& entry) const;

 private:
  bool Read();
  const dirent64* Take();

  const int descriptor_;
  std::unique_ptr<char[]> entries_;
  size_t size_ = 0, next_ = 0;
};
