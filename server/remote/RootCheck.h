#pragma once

#include "server/vfs/Status.h"
#include "ssh/sftp/client/SftpChannel.h"

// Whoever can write on the other server, in another root or by a shell, could put a link in the
// place of a folder that leads to a root, and so give its users any other. So a link there may lead
// to below its own folder, and elsewhere only where nobody but the server's administrator can make
// one. Completes with the real path, or with msg::RootBehindUsersLink and the link. `root` is as
// the server has it.
void CheckRoot(const SSH2::SftpChannelPointer& channel, const VString& root, PathCompletion done);
