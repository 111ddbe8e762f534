#pragma once

#include "Library/VUtils/system/VFile.h"
#include "server/interfaces/IUser.h"

// Where the files of a key folder are reached. Find and Make are called in the user's identity, and
// answer false with the cause in the last error.
//
// All internal users are one account of the system, so a link might lead from one's folder to
// another's keys, and his own key then open the other's account. His place is guarded: it lies
// behind no link that he could have made, and stays the folder that was opened, whatever is renamed
// meanwhile. Whoever opens or writes a file there must see that it is no link either.
class KeyFolderPlace {
 public:
  bool Find(const VUnicodeString& folder, IUser& user) { return Open(folder, user, false); }
  // With all that is missing, for its owner alone.
  bool Make(const VUnicodeString& folder, IUser& user) { return Open(folder, user, true); }
  void SetCommon(const VUnicodeString& folder) { path_ = folder; }  // the administrator's

  bool IsGuarded() const { return folder_.IsOpen(); }
  // Good for as long as this object lives.
  const VUnicodeString& GetPath() const { return path_; }
  VUnicodeString GetPath(const VUnicodeString& name) const;

 private:
  bool Open(const VUnicodeString& folder, IUser& user, bool makes);

  VUnicodeString path_;
  VFile folder_;
};
