#pragma once

#include "Library/VUtils/system/VFile.h"
#include "server/interfaces/IUser.h"

// The path by which the files of a key folder are opened. Find and Make are called in the user's
// identity, and answer false with the cause in the last error.
//
// All internal users share one Unix account. By a link from a key folder to that of another
// internal user, a user could log in as the other. So the place of an internal user is guarded: no
// link that an internal user can have made leads to it, and it stays the folder that was opened,
// whatever is renamed meanwhile. Callers open and write its files with links refused.
class KeyFolderPlace {
 public:
  bool Find(const VUnicodeString& folder, IUser& user) { return Open(folder, user, false); }
  // Creates missing folders, with mode 0700.
  bool Make(const VUnicodeString& folder, IUser& user) { return Open(folder, user, true); }
  void SetCommon(const VUnicodeString& folder) { path_ = folder; }  // the administrator's

  bool IsGuarded() const { return folder_.IsOpen(); }
  // The path is valid as long as this object lives.
  const VUnicodeString& GetPath() const { return path_; }
  VUnicodeString GetPath(const VUnicodeString& name) const;

 private:
  bool Open(const VUnicodeString& folder, IUser& user, bool makes);

  VUnicodeString path_;
  VFile folder_;
};
