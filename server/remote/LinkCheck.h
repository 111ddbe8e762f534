#pragma once

#include <memory>

#include "server/vfs/Status.h"
#include "ssh/sftp/client/SftpChannel.h"

// Whether a request follows a link at the end of its path, or acts on the link itself.
// ItselfBehindNoLink also refuses a path whose folder lies behind a link.
enum class FinalLink { Followed, Itself, ItselfBehindNoLink };

// The other server follows links wherever they lead, also out of the root. So CheckLinks asks it
// where `path` really lies, and completes with the path to use. A path that leads out of the root,
// or a link to nothing, fails with ENOENT.
//
// The root's directory may itself be a link. The first check keeps in `knownRoot` where it leads;
// if it leads elsewhere later, all checks fail.
//
// The check costs a round trip, and SFTP has no way to keep a name from changing afterwards. Paths
// are in the server's encoding (ToServerPath). A check succeeds only while the channel is open.
void CheckLinks(const SSH2::SftpChannelPointer& channel, const VString& root,
                const std::shared_ptr<VString>& knownRoot, const VString& path, FinalLink finalLink,
                PathCompletion done);
