#pragma once

#include "server/tervoxd/scp/ScpCommandLine.h"
#include "server/vfs/VirtualFileSystem.h"

// The files that a pattern stands for; none for a path without one.
enum class Case { Matters, IsIgnored };
std::vector<VString> FindMatches(VirtualFileSystem& files, const ScpPath& path, Case letters);
