#pragma once

#include <memory>

#include "server/vfs/Status.h"
#include "ssh/sftp/client/SftpChannel.h"

// What a request does with the last name, should it be a link. Placed is Itself, and refuses a name
// whose folder is reached by a link.
enum class LastName { Followed, Itself, Placed };

// The other server follows links wherever they lead, and a relative one leads elsewhere once it or
// its folder has been moved. This asks the server whether `path` really lies in `root`, and
// completes with the path to use. One that leaves, or a link to nothing, fails with ENOENT.
//
// A link may lead to the root itself. It is followed once, by the first request of a connection:
// `knownRoot` is where that has found the root.
//
// It costs a round trip, and SFTP has no way to keep a name from changing afterwards. Paths are as
// the server has them. Success comes only while the channel is open.
void CheckLinks(const SSH2::SftpChannelPointer& channel, const VString& root,
                const std::shared_ptr<VString>& knownRoot, const VString& path, LastName lastName,
                PathCompletion done);
