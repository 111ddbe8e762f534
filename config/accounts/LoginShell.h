#pragma once

// Whether this is «nologin» or the like: a file of the machine's that is no shell to log in with.
bool IsNoShell(const char* path);
