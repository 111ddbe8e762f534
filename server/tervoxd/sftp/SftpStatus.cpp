#include "server/tervoxd/sftp/SftpStatus.h"

#include <algorithm>
#include <cerrno>
#include <iterator>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "server/tervoxd/sftp/SftpServerMessages.h"
#include "server/vfs/VfsMessages.h"

using namespace SSH2;

// All other messages are sent as SSH_FX_FAILURE.
static constexpr struct {
  uint32_t message;
  SftpStatusCode code;
  uint32_t sinceVersion = 0;
  SftpStatusCode codeBefore = SSH_FX_FAILURE;
} kCodes[] = {
    {0, SSH_FX_OK},
    {msg::EndOfFile, SSH_FX_EOF},
    {msg::NoMoreFiles, SSH_FX_EOF},
    {ENOENT, SSH_FX_NO_SUCH_FILE},
    {ENODEV, SSH_FX_NO_SUCH_PATH, 4, SSH_FX_NO_SUCH_FILE},
    {EACCES, SSH_FX_PERMISSION_DENIED},
    {EPERM, SSH_FX_PERMISSION_DENIED},
    {EROFS, SSH_FX_WRITE_PROTECT, 4, SSH_FX_PERMISSION_DENIED},
    {EBADF, SSH_FX_INVALID_HANDLE, 4, SSH_FX_BAD_MESSAGE},
    {EEXIST, SSH_FX_FILE_ALREADY_EXISTS, 4},
    {ELOOP, SSH_FX_LINK_LOOP, 5, SSH_FX_NO_SUCH_FILE},
    {EMLINK, SSH_FX_LINK_LOOP, 5},
    {ENOSPC, SSH_FX_NO_SPACE_ON_FILESYSTEM, 5},
    {EDQUOT, SSH_FX_NO_SPACE_ON_FILESYSTEM, 5},
    {ENOTDIR, SSH_FX_NOT_A_DIRECTORY, 5, SSH_FX_NO_SUCH_FILE},
    {ENAMETOOLONG, SSH_FX_INVALID_FILENAME, 5},
    {ENOTEMPTY, SSH_FX_DIR_NOT_EMPTY, 5},
    {EISDIR, SSH_FX_FILE_IS_A_DIRECTORY, 6},
    {msg::RestrictedCharacter, SSH_FX_INVALID_FILENAME, 5, SSH_FX_PERMISSION_DENIED},
    {msg::SftpParameterInvalid, SSH_FX_INVALID_PARAMETER, 6},
    {msg::SftpAttributesInvalid, SSH_FX_BAD_MESSAGE},
    {msg::SftpNotSupported, SSH_FX_OP_UNSUPPORTED},
    {msg::CallNotImplemented, SSH_FX_OP_UNSUPPORTED},
};

SftpStatusCode GetSftpStatusCode(uint32_t message, uint32_t version) {
  const auto* const found =
      std::ranges::find_if(kCodes, [&](const auto& known) { return known.message == message; });
  if (found == std::end(kCodes)) return SSH_FX_FAILURE;
  return version >= found->sinceVersion ? found->code : found->codeBefore;
}
