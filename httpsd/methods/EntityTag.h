#pragma once

#include <string>

#include "ssh/sftp/SftpAttrib.h"

// The name of a file's version, «"1798369757.123456789-5"», made of its time and size. Empty for
// anything but a file, and shortly after a change if the file system's times are so coarse that a
// further change might not show.
std::string MakeEntityTag(const SSH2::SftpAttrib& attributes);

// Whether the last change is so long ago that any further change gives the file another date.
bool WouldNextChangeShowInDate(const SSH2::SftpAttrib& attributes);
