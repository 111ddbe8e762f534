#pragma once

#include <string>

#include "server/interfaces/IUser.h"
#include "ssh/sftp/SftpAttrib.h"

// The name of a file's version, «"1798369757.123456789-5"»: the next one has another time or size.
// Empty if the time can't tell it from the next one, and for anything but a file.
std::string MakeEntityTag(const SSH2::SftpAttrib& attributes);
// The same for a file that all users share, such as one of the browser client.
std::string MakeCommonEntityTag(const SSH2::SftpAttrib& attributes);

// From now on the tags are this user's. Another user of the same browser may have another file at
// the same address, with the same time and size.
void SetEntityTagReader(const IUser& user);

// Whether the second in which the file was changed is over, so that its date may do without a tag.
bool HasSettledDate(const SSH2::SftpAttrib& attributes);
