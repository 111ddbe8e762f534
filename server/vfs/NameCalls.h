#pragma once

#include <sys/stat.h>

#include <string>

#include "server/vfs/LocalAccess.h"

// System calls on held names. They return 0, or -1 with the last error.

int Unlink(int folder, const char* name);
int Link(const HeldName& from, const HeldName& to);
int Rename(const HeldName& from, const HeldName& to);  // replaces a file that has the new name
// Fails with EEXIST if the new name is taken. If the file system can't check that itself, the file
// gets its new name as a hard link, or with `mayLink` false after a look at the name.
int RenameWithoutReplacing(const HeldName& from, const HeldName& to, bool mayLink);
// A file that had the new name is called `aside` afterwards. If any step is refused, nothing
// changes.
int RenameSettingAside(const HeldName& from, const HeldName& to, const std::string& aside);

// A link isn't followed.
int StatName(const HeldName& name, struct stat& status);

// Whether the user may remove the file from the folder, if they may write there: not another user's
// from a sticky one. False with EPERM.
bool MayRemove(const struct stat& folder, const struct stat& file);

// Makes a name for a file that is set aside and may be left there. No other process and no later
// call makes the same, though the system uses process numbers again.
std::string MakeFreeName(const char* reason);
