#pragma once

#include <memory>

#include "server/vfs/Status.h"
#include "ssh/sftp/client/SftpChannel.h"

// What a request does with the last name of a path if that is a link. ItselfBehindNoLink also
// refuses a path on which another link lies.
enum class LastName { Followed, Itself, ItselfBehindNoLink };

// The other server follows links wherever they lead, also out of the root. So this asks it whether
// `path` really lies in `root`, and completes with the path to use. A path that leads out of the
// root, or a link to nothing, fails with ENOENT.
//
// The root's directory may itself be a link. It is followed once, by the first request of a
// connection: `knownRoot` is where that has found the root.
//
// The check costs a round trip, and SFTP has no way to keep a name from changing afterwards. Paths
// are as the server has them. Success comes only while the channel is open.
void CheckLinks(const SSH2::SftpChannelPointer& channel, const VString& root,
                const std::shared_ptr<VString>& knownRoot, const VString& path, LastName lastName,
                PathCompletion done);
