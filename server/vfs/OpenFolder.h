#pragma once

#include <dirent.h>
#include <sys/stat.h>

#include <memory>

// A directory that is read during a walk through a tree.
class OpenFolder {
 public:
  // Takes over the descriptor. If that is -1, the last error stays.
  explicit OpenFolder(int descriptor);

  explicit operator bool() const { return stream_ != nullptr; }
  int GetDescriptor() const { return dirfd(stream_.get()); }

  // The next entry but "." and "..", valid until the next call. Null at the end and if reading
  // fails. The last error is 0 at the end only.
  const dirent* Next();
  // The type of the entry itself, such as S_IFDIR; S_IFREG if the system can't tell.
  mode_t GetType(const dirent& entry) const;

 private:
  struct Closer {
    void operator()(DIR* stream) const;  // keeps the last error
  };
  std::unique_ptr<DIR, Closer> stream_;
};
