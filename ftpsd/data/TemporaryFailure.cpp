#include "ftpsd/data/TemporaryFailure.h"

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "server/vfs/VfsMessages.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/sftp/client/SftpClientMessages.h"

bool IsTemporary(const Status& failure) {
  constexpr uint32_t kTemporary[] = {msg::FileInUse, msg::FileBeingUploaded, EMFILE, ENFILE,
                                     // The connection to a remote root's server has failed.
                                     msg::SftpChannelClosed,
                                     msg::ConnectionClosed,  // by a server with too many log-ins
                                     msg::ChannelsLeftOpen, msg::ChannelsLost, ECONNREFUSED,
                                     ECONNRESET, ETIMEDOUT, EHOSTUNREACH, ENETUNREACH};
  return std::ranges::find(kTemporary, failure.GetId()) != std::end(kTemporary);
}
