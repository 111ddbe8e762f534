#pragma once

#include <string_view>

// What `ps` and `pkill -f` see of a session's process in place of the command line: «tervoxd: zoe».

// DaemonMain calls this before anything else. Titles are written over the arguments and the
// environment, so this moves the environment elsewhere.
void PrepareProcessTitle(char** arguments);
// Does nothing in a program that hasn't called PrepareProcessTitle.
void SetProcessTitle(std::string_view text);
inline constexpr std::string_view kNobodysTitle = "[not logged in]";
