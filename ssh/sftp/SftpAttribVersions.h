#pragma once

#include "ssh/sftp/SftpAttrib.h"

// Attributes on their way between a client and a server that speak different versions.
namespace SSH2 {

// For a request to a server of that version. False when the record asks for a change that the
// version has no words for: an owner by name, or the access time alone.
[[nodiscard]] bool ConvertForServer(SftpAttrib& attributes, uint32_t version);

// A server's record as FromStat would fill one of that version.
SftpAttrib ConvertFromServer(SftpAttrib attributes, uint32_t version);

}  // namespace SSH2
