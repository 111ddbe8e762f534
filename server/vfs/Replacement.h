#pragma once

#include "server/vfs/LocalAccess.h"
#include "server/vfs/Status.h"

// A new file for the place of one that the user may replace, but not write. It lies beside that one
// until it is whole. All calls are made in his identity.
class Replacement {
 public:
  // False when he may not replace what has the name, or it is no regular file.
  Replacement(const VString& path, Links links);

  explicit operator bool() const { return isAllowed_; }
  const HeldFile& GetReplaced() const { return replaced_; }

  int Create();  // whoever could read or write the other can do it with this; -1 for a failure
  // Once nobody else writes the other one. TakeName then asks for just that.
  void NoteVersion();
  // Where that fails, the new file is gone: the other one has changed or lost its name since, say.
  Status TakeName();
  void Discard();
  bool FindPresent(struct stat& status) const;  // what has the name now

 private:
  void CopyAccess(int file) const;

  const HeldName name_;
  const HeldFile replaced_;
  struct stat status_ = {};
  bool isAllowed_ = false;
  std::string made_;
};
