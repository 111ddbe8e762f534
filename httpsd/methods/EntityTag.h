#pragma once

#include <string>

#include "ssh/sftp/SftpAttrib.h"

// The name of a file's version, «"1798369757.123456789-5"»: the next one has another time or size.
// Empty where its time can't tell it from the next one, and for anything but a file.
std::string MakeEntityTag(const SSH2::SftpAttrib& attributes);

// Whether the second in which the file was changed is over, so that its date may do without a tag.
bool HasSettledDate(const SSH2::SftpAttrib& attributes);
