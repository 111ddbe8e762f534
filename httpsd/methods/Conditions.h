#pragma once

#include "httpsd/message/HttpHeaders.h"
#include "server/vfs/VirtualFileSystem.h"

// What a request demands of a file before it may change it, or wants to have it.

// «If-None-Match: *»: the file is to be created, and none replaced. Only the file system can tell.
bool IsForNewFile(const HttpHeaders& headers);

// For a request that changes what has the path; `found` is null where there is nothing.
bool HasConditions(const HttpHeaders& headers);
bool MeetsConditions(const HttpHeaders& headers, const SSH2::SftpAttrib* found);
bool MeetsConditions(const HttpHeaders& headers, VirtualFileSystem& files, std::string_view path);

// ---- For one that reads a file. ----
bool IsOfWantedVersion(const HttpHeaders& headers, const SSH2::SftpAttrib& file);
// The client has this very version, and needs no other until it changes. An older one changes it
// too, such as a version that somebody has restored.
bool HasCurrentCopy(const HttpHeaders& headers, const SSH2::SftpAttrib& file,
                    const std::string& tag);
// The ranges are to complete a part of this version, if they are to complete any.
bool MayTakeRanges(const HttpHeaders& headers, const SSH2::SftpAttrib& file);
