#pragma once

#include <string>

#include "ssh/sftp/SftpAttrib.h"

// The name of a file's version, «"1798369757.123456789-5"», made of its time and size. Empty while
// another change could leave both as they are, and for anything but a file.
std::string MakeEntityTag(const SSH2::SftpAttrib& attributes);

// Whether the second in which the file was changed is over. Then its date is enough to tell a
// change.
bool HasSettledDate(const SSH2::SftpAttrib& attributes);
