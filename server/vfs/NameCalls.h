#pragma once

#include <sys/stat.h>

#include <string>

#include "server/vfs/LocalAccess.h"

// System calls on names in open folders. They return 0, or -1 with the last error.

int Unlink(int folder, const char* name);
int Link(const HeldName& from, const HeldName& to);
int Rename(const HeldName& from, const HeldName& to);  // replaces a file that has the new name
// Fails with EEXIST if the new name is taken. If the file system can't check that itself, the file
// gets its new name as a hard link. If it can't have one, or `mayLink` is false, this looks whether
// the name is free, and then renames.
int RenameWithoutReplacing(const HeldName& from, const HeldName& to, bool mayLink);
// First renames the file that has the new name, if any, to `aside`. If a step fails, nothing
// changes.
int RenameSettingAside(const HeldName& from, const HeldName& to, const std::string& aside);

// Follows no link.
int StatName(const HeldName& name, struct stat& status);

// Whether a user who may write in the folder may also delete this file there: in a sticky folder,
// not another user's. False with the last error EPERM.
bool MayRemove(const struct stat& folder, const struct stat& file);

// Makes a hidden name for a temporary file, which a crash may leave behind. No other process and no
// later call makes the same name, even if the system reuses a process number.
std::string MakeFreeName(const char* reason);
