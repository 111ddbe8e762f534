#pragma once

#include "httpsd/message/HttpHeaders.h"
#include "server/vfs/VirtualFileSystem.h"

// By some headers, a client makes its request depend on the file's version. These functions check
// them.

// Whether the request may only create the file («If-None-Match: *»). The caller must then open the
// file so that the file system refuses an existing one.
bool IsForNewFile(const HttpHeaders& headers);

// For a request that changes the file, or creates it.
bool MeetsConditions(const HttpHeaders& headers, VirtualFileSystem& files, std::string_view path);

// ---- For a request that reads a file. ----
bool IsOfWantedVersion(const HttpHeaders& headers, const SSH2::SftpAttrib& file);
// Whether the client has exactly this version. A copy with a later date isn't current: somebody may
// have restored an older file.
bool HasCurrentCopy(const HttpHeaders& headers, const SSH2::SftpAttrib& file);
// Whether a requested range may be sent. If "If-Range" shows that the client has a part of another
// version, it needs the whole file.
bool MaySendRange(const HttpHeaders& headers, const SSH2::SftpAttrib& file);
