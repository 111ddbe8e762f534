#pragma once

#include <sys/types.h>

#include <string>

#include "Library/VUtils/text/VBasicString.h"

// Follows an absolute path name by name, as the kernel does, and stops at each symbolic link, so
// that somebody can judge it. Looks in the identity in force.
class PathWalk {
 public:
  explicit PathWalk(const VString& path);

  // Goes on to the next link. False at the end of the path, or where it can't be followed.
  bool FindLink();
  VString GetLink() const;  // its own path
  uid_t GetLinkOwner() const { return linkOwner_; }
  void FollowLink();  // the one that was found
  void FollowAll();

  // Why the path ends early: ENOENT for a missing name.
  int GetError() const { return error_; }
  // The directory that was reached, without links, in the system's encoding. It ends in "/".
  const std::string& GetFolder() const { return folder_; }
  // Where the path leads. What couldn't be followed stays as it is.
  VString GetPath() const;
  bool IsLastNameMissing() const;

 private:
  std::string TakeName();

  std::string folder_ = "/", rest_;
  std::string linkTarget_;
  uid_t linkOwner_ = 0;
  int links_ = 0, error_ = 0;
};
