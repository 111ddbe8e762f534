#pragma once

#include <sys/stat.h>

#include <string>

#include "server/vfs/LocalAccess.h"

// Calls on names that are held. They answer 0, or -1 with the last error, as the system's do.

int Unlink(int folder, const char* name);
int Link(const HeldName& from, const HeldName& to);
int Rename(const HeldName& from, const HeldName& to);  // replaces what has the new name
// EEXIST for a name that is taken. Where the file system can't do that itself, the file gets its
// new name as a link, or with `mayLink` false after a look at the name.
int RenameWithoutReplacing(const HeldName& from, const HeldName& to, bool mayLink);
// What had the new name gets `aside` in its own folder, where other rules may hold than in the old
// one. Where any of that is refused, nothing changes. EINVAL for a file system that can't do it.
int RenameSwapping(const HeldName& from, const HeldName& to, const std::string& aside);

// Of the name itself, be it a link.
int StatName(const HeldName& name, struct stat& status);

// Whether both could leave the folder: a sticky one keeps what is another's, and one that can only
// be added to keeps all. EPERM when not.
bool LetsGo(int folder, const struct stat& one, const struct stat& other);

// For what loses its name and may have to stay. Other processes and later calls make others: the
// number of a process comes again.
std::string MakeFreeName(const char* reason);
bool IsFreeName(std::string_view name);  // whether it is such a one
