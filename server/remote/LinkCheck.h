#pragma once

#include <optional>

#include "server/vfs/RootReach.h"
#include "ssh/sftp/client/SftpChannel.h"

enum class LastName { Followed, Itself };  // by a request, should it be a link

// The other server follows links wherever they lead, and a relative one leads elsewhere once it or
// its folder has been moved. This asks the server whether `path` really lies in `root`, and
// completes with the path to use. One that leaves, or a link to nothing, fails with ENOENT, and so
// does all in a root that somebody may have led elsewhere from the `outer` one.
//
// It costs a round trip, and SFTP has no way to keep a name from changing afterwards. Paths are as
// the server has them. Success comes only while the channel is open.
void CheckLinks(const SSH2::SftpChannelPointer& channel, const VString& root,
                const std::optional<OuterRoot>& outer, const VString& path, LastName lastName,
                PathCompletion done);
