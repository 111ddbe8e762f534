#pragma once

#include <memory>

#include "server/vfs/Status.h"
#include "ssh/sftp/client/SftpChannel.h"

enum class LastName { Followed, Itself };  // by a request, should it be a link

// The other server follows links wherever they lead, and a relative one leads elsewhere once it or
// its folder has been moved. This asks the server whether `path` really lies in `root`, and
// completes with the path to use. One that leaves, or a link to nothing, fails with ENOENT.
//
// `knownRoot` is where the connection has found the root to be. One that leads elsewhere by now is
// looked at by CheckRoot.
//
// It costs a round trip, and SFTP has no way to keep a name from changing afterwards. Paths are as
// the server has them. Success comes only while the channel is open.
void CheckLinks(const SSH2::SftpChannelPointer& channel, const VString& root,
                const std::shared_ptr<VString>& knownRoot, const VString& path, LastName lastName,
                PathCompletion done);

// The folder of `path` without links, as the root writes it, and the last name.
void FindPlace(const SSH2::SftpChannelPointer& channel, const VString& root, const VString& path,
               PathCompletion done);
