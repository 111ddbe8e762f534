#pragma once

#include <sys/stat.h>

#include <string>

#include "server/vfs/LocalAccess.h"

// Calls on names that are held. They answer 0, or -1 with the last error, as the system's do.

int Unlink(int folder, const char* name);
int Link(const HeldName& from, const HeldName& to);
int Link(const HeldFile& file, const HeldName& to);
int RenameReplacing(const HeldName& from, const HeldName& to);
// EEXIST for a name that is taken. Where the file system can't do that itself, the file gets its
// new name as a link, or with `mayLink` false after a look at the name.
int RenameWithoutReplacing(const HeldName& from, const HeldName& to, bool mayLink);

bool IsSameFolder(const HeldName& a, const HeldName& b);

// For what loses its name and may have to stay. Other processes and later calls make others.
std::string MakeFreeName(const char* reason);
// Gives the file a free name in the folder of `other`.
void SetAside(const HeldName& file, const HeldName& other);

// For a file that nobody may reach while it is looked at: no one can guess the name, and no client
// sees it in a listing. Empty when there are no random bytes.
std::string MakeSecretName();
// Whether a file may have such a name now. One that a killed process left shows after a while.
bool IsSecret(std::string_view name, const struct stat& status);

// Deletes the file if it is still as `written`, and nothing else that has its name by then.
void DeleteUnchanged(const HeldName& name, const struct stat& written);
