#pragma once

// In a forked child, as root: makes the folder the root of the process and of all that it starts.
// The folder may be the user's own. So nothing in there runs as somebody else, whose loader and
// libraries he could have made. False with an errno.
bool EnterJail(const char* folder);
