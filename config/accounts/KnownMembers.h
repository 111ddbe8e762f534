#pragma once

#include <optional>

#include "Library/VUtils/text/VBasicString.h"

// Who was in the groups that lists name, as the daemons have seen it at his last log-in. While a
// directory is down, whoever has an account of the machine's own lacks the groups that he has
// there.
namespace known_members {

// For the master, before its first fork. Without a table, which is told by an errno, nobody is
// remembered.
inline constexpr char kTablePath[] = "/run/tervox-members";
bool OpenTable(int* error, const char* path = kTablePath);

void Note(const VString& group, const VString& account, bool isMember);
std::optional<bool> Find(const VString& group, const VString& account);

}  // namespace known_members
