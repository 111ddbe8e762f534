#pragma once

#include <sys/stat.h>

#include <mutex>
#include <string>
#include <vector>

#include "Library/VUtils/text/VBasicString.h"

// A text file of what is to be refused, one entry a line, held in memory. The server loads it again
// before every connection that it accepts. Only a changed file is read. Holders share one list,
// which is safe to use from several threads.
class DenyFilterListBase {
 public:
  virtual ~DenyFilterListBase() = default;

  // Puts the file's entries in place of those in force. An empty path stands for no file. Invalid
  // lines are reported and left out. False when the file is gone, and no entries are in force then,
  // or when it can't be read or users other than root may write to it: then the earlier entries
  // stay in force. Where this file has none yet, as at the start, one that others may write to is
  // used all the same: without it nobody would be refused.
  bool Load(const wchar_t* path);

 protected:
  struct Kind {
    const wchar_t* name;  // in messages
    const wchar_t* capitalizedName;
    bool hasComments;  // from '#' to the end of a line
    uint32_t unsafeFileMessage;
  };
  explicit DenyFilterListBase(const Kind& kind) : kind_(kind) {}

  // Adds «<entry> # Failure Count: 3, Time: 07-01-2026/12:30:15» to the file, and creates it where
  // it is missing. False, with a report, when that fails, or when users other than root may write
  // to the file, so that Load won't read it.
  bool AppendBanLine(const VString& entry, const wchar_t* path, uint32_t failureCount) const;

  // Both are called with the lock held.
  virtual void Clear() = 0;
  virtual bool AddEntry(const VString& line) = 0;  // false when the line is none

  mutable std::mutex lock_;  // guards the entries and which file they are from

 private:
  bool IsLoaded(const wchar_t* path, const struct stat& status) const;
  bool IsInForce(const wchar_t* path) const;
  std::vector<int> Replace(const wchar_t* path, const struct stat& status,
                           const std::string& contents);
  bool ParseLine(std::string line);

  const Kind kind_;
  VUnicodeString path_;
  struct stat status_ = {};  // as the file was when it was read
};
