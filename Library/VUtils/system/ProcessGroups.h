#pragma once

#include <sys/types.h>

#include <vector>

// The group and the supplementary groups that the process works with.
//
// Between two operations on a user's files a daemon is root again, but keeps the user's groups for
// the next one: changing them back and forth costs more than a small file does. To root
// they mean nothing, except that new files and programs get them. So RestoreOwn comes before
// everything that the daemon creates or starts for itself; VFile and VCreateDirectory call it.
namespace process_groups {

// Changes the effective user. All changes go through here, so that the process needn't ask the
// system for it. False with the cause in errno.
bool Become(uid_t user);
bool BecomeSelf();   // does nothing if the process works as itself
uid_t GetOwnUser();  // asked of the system once

// Called before the process becomes the user whose groups these are. False with the cause in errno;
// the process then has its own groups.
bool Set(gid_t group, const std::vector<gid_t>& groups);
// Does nothing while the process works as a user. Ends the process if it can't get its own groups.
void RestoreOwn();
std::vector<gid_t> GetInForce();  // asked of the system

}  // namespace process_groups
