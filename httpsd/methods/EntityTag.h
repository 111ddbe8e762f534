#pragma once

#include <string>

#include "server/interfaces/IUser.h"
#include "ssh/sftp/SftpAttrib.h"

// The name of a file's version, «"1798369757.123456789-5"», made of its time and size. Empty while
// another change could leave both as they are, and for anything but a file.
std::string MakeEntityTag(const SSH2::SftpAttrib& attributes);
// The same for a file that all users share, such as a script of the browser client.
std::string MakeCommonEntityTag(const SSH2::SftpAttrib& attributes);

// Makes the tags different for each user: another user of the same browser may have another file at
// the same address, with the same time and size.
void SetEntityTagReader(const IUser& user);

// Whether the second in which the file was changed is over. Then its date is enough to tell a
// change.
bool HasSettledDate(const SSH2::SftpAttrib& attributes);
