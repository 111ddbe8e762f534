#pragma once

#include <string_view>

// What `ps` and `pkill -f` see of a session's process in place of the command line: «tervoxd: zoe».

// First of all in `main`: the titles take the room of these arguments and of the environment, which
// moves.
void PrepareProcessTitle(char** arguments);
// Does nothing in programs that haven't prepared for it.
void SetProcessTitle(std::string_view text);
inline constexpr std::string_view kNobodysTitle = "[not logged in]";
