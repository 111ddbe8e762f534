#pragma once

#include "ssh/sftp/SftpAttrib.h"

// Attributes on their way between a client and a server that speak different versions.
namespace SSH2 {

// Makes the record one of `version`, for a request to a server. False if it asks for a change that
// the version has no words for: an owner by name, or the access time alone.
[[nodiscard]] bool ConvertForServer(SftpAttrib& attributes, uint32_t version);

// Makes a server's record one of `version`, as FromStat would fill it.
SftpAttrib ConvertFromServer(SftpAttrib attributes, uint32_t version);

}  // namespace SSH2
