#pragma once

#include "httpsd/message/HttpHeaders.h"
#include "server/vfs/VirtualFileSystem.h"

// What a request demands of a file before it changes or reads it.

// «If-None-Match: *»: the file is to be created, and none replaced. Only the file system can tell.
bool IsForNewFile(const HttpHeaders& headers);

// For a request that changes what has the path; `found` is null if nothing has it.
bool HasConditions(const HttpHeaders& headers);
bool MeetsConditions(const HttpHeaders& headers, const SSH2::SftpAttrib* found);
bool MeetsConditions(const HttpHeaders& headers, VirtualFileSystem& files, std::string_view path);

// ---- For one that reads a file. ----
bool IsOfWantedVersion(const HttpHeaders& headers, const SSH2::SftpAttrib& file);
// Whether the client has exactly this version, `tag`. An older one is another version, too:
// somebody may have restored it.
bool HasCurrentCopy(const HttpHeaders& headers, const SSH2::SftpAttrib& file,
                    const std::string& tag);
// The ranges are to complete a part of this version, if they are to complete any.
bool MayTakeRanges(const HttpHeaders& headers, const SSH2::SftpAttrib& file);
