#pragma once

// Whether the program is no shell to log in with: «nologin», «false», or another existing
// file that /etc/shells doesn't list.
bool IsNoShell(const char* path);
