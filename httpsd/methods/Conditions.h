#pragma once

#include "httpsd/message/HttpHeaders.h"
#include "server/vfs/VirtualFileSystem.h"

// What a request demands of a file before it may change it, or wants to have it. The server gives
// no entity tags, so a list of them names no state that a file of its could be in.

// «If-None-Match: *»: the file is to be created, and none replaced. Only the file system can tell.
bool IsForNewFile(const HttpHeaders& headers);

// «If-Modified-Since»: the client has the file as it was, and needs no other until it has changed.
// An older one changes it too, such as a version that somebody has restored.
bool HasCurrentCopy(const HttpHeaders& headers, int64_t modifyTime);

bool MeetsConditions(const HttpHeaders& headers, VirtualFileSystem& files, std::string_view path);
