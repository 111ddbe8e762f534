#pragma once

#include "server/tervoxd/scp/ScpCommandLine.h"
#include "server/vfs/VirtualFileSystem.h"

enum class Case { Matters, IsIgnored };

// The files that the path's pattern stands for; none for a path without a pattern.
std::vector<VString> FindMatches(VirtualFileSystem& files, const ScpPath& path, Case letters);
