#pragma once

#include <string>

// Where an open file or folder lies by now, as the system names it. Empty when the system can't
// tell, such as for a path that is too long.
std::string FindOpenPath(int descriptor);

// Whether an open folder still has that path, as far as the system can tell. A walk through a tree
// asks this before it changes something: once another process has moved the folder, or one above
// it, other rules may hold there.
bool LiesAt(int folder, const std::string& path);
