#pragma once

#include "Library/VUtils/system/VFile.h"
#include "server/interfaces/IUser.h"

// Finds the path by which the files of a key folder are opened. Callers of Find and Make work as
// the user. Both return false with the cause in the last error.
//
// All internal users share one Unix account. If ann could replace bob's key folder by a link to her
// own, she could log in as bob. So on the way to an internal user's folder, links that internal
// users can have made aren't followed, and the path leads to the folder that was opened, whatever
// is renamed meanwhile.
class KeyFolderPlace {
 public:
  bool Find(const VUnicodeString& folder, IUser& user) { return Open(folder, user, false); }
  // Creates missing folders, with mode 0700.
  bool Make(const VUnicodeString& folder, IUser& user) { return Open(folder, user, true); }
  // For "Common Public Key Folder", which the administrator has chosen, and which may hold links.
  void SetCommon(const VUnicodeString& folder) { path_ = folder; }

  // Whether callers must refuse links when they open or write files of the folder.
  bool ForbidsLinks() const { return folder_.IsOpen(); }
  // The path is valid as long as this object lives.
  const VUnicodeString& GetPath() const { return path_; }
  VUnicodeString GetPath(const VUnicodeString& name) const;

 private:
  bool Open(const VUnicodeString& folder, IUser& user, bool makes);

  VUnicodeString path_;
  VFile folder_;
};
