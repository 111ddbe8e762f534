#pragma once

#include <sys/stat.h>

#include <string>
#include <vector>

#include "Library/VUtils/text/VBasicString.h"

// A text file of what is to be refused, with one entry a line, held in memory. The server calls
// Load before every connection that it accepts.
class DenyFilterListBase {
 public:
  virtual ~DenyFilterListBase() = default;

  // Reads the file if it has changed, and puts its entries in place of those in force. Invalid
  // lines are reported. An empty path stands for no file.
  //
  // False if there is no such file; then no entries are in force. False also if it can't be read,
  // or if users other than root may write to it; then the earlier entries stay. If there are
  // no earlier entries of this file, as when the daemon starts, it is used even if others may write
  // to it: otherwise nobody would be refused.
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

  virtual void Clear() = 0;
  virtual bool AddEntry(const VString& line) = 0;  // false if the line is to be reported as invalid

 private:
  std::vector<int> Replace(const wchar_t* path, const struct stat& status,
                           const std::string& contents);
  bool ParseLine(std::string line);

  const Kind kind_;
  VUnicodeString missingPath_;  // Load has reported that this file is missing
  VUnicodeString path_;
  struct stat status_ = {};  // as the file was when it was read
};
