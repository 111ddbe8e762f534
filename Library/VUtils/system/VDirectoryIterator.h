#pragma once

#include <dirent.h>
#include <sys/stat.h>

#include <memory>
#include <string>

#include "Library/VUtils/text/VBasicString.h"

// Walks through the entries of a directory in the system's order, "." and ".." among them.
class VDirectoryIterator {
 public:
  // 0 or the error.
  int Open(const wchar_t* path);
  int Open(const char* nativePath);
  int Adopt(int descriptor);  // takes over what open(2) gave; after -1 answers open's error
  void Close();

  // False at the end, with the last error msg::NoMoreFiles, and when reading fails. The narrow form
  // gives the system's own bytes.
  bool Next(VUnicodeString& name);
  bool Next(VString& nativeName);

  // About the entry that Next gave last. Links are followed, and one without a target stands for
  // itself. Zeros when the entry can't be examined.
  bool IsDirectory() const { return S_ISDIR(GetStat().st_mode); }
  struct stat GetStat() const;
  struct stat GetLinkStat(const VString& nativeName) const;  // of any entry itself, also at the end
  struct stat GetOwnStat() const;                            // of the directory itself

 private:
  struct Closer {
    void operator()(DIR* stream) const { closedir(stream); }
  };

  bool Query(const char* name, int flags, struct stat* status) const;

  std::unique_ptr<DIR, Closer> stream_;
  std::string entry_;
  int end_ = 0;  // what ended the walk; 0 before that
};
