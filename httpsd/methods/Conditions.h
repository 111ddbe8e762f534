#pragma once

#include "httpsd/message/HttpHeaders.h"
#include "server/vfs/VirtualFileSystem.h"

// What a request demands of a file before it changes or reads it.

// «If-None-Match: *»: the request may only create the file. Only the file system can make sure of
// that.
bool IsForNewFile(const HttpHeaders& headers);

// For a request that changes the file, or creates it.
bool MeetsConditions(const HttpHeaders& headers, VirtualFileSystem& files, std::string_view path);

// ---- For a request that reads a file. ----
bool IsOfWantedVersion(const HttpHeaders& headers, const SSH2::SftpAttrib& file);
// Whether the client has exactly this version. A newer copy isn't current either: somebody may have
// restored an older file.
bool HasCurrentCopy(const HttpHeaders& headers, const SSH2::SftpAttrib& file);
// Whether a range may be sent alone. A client that completes a part of a file tells the version
// that it has.
bool MayTakeRanges(const HttpHeaders& headers, const SSH2::SftpAttrib& file);
