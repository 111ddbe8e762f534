#include "ssh/sftp/client/SftpReport.h"

#include <cerrno>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "ssh/sftp/SftpMessages.h"
#include "ssh/sftp/client/SftpClientMessages.h"

namespace SSH2 {

static constexpr uint32_t kMessagesByCode[] = {
    0,                              // OK
    msg::EndOfFile,                 // EOF
    ENOENT,                         // NO_SUCH_FILE
    EACCES,                         // PERMISSION_DENIED
    msg::SftpServerFailure,         // FAILURE
    msg::SftpServerFailure,         // BAD_MESSAGE
    msg::SftpServerFailure,         // NO_CONNECTION
    msg::SftpChannelClosed,         // CONNECTION_LOST
    msg::SftpOperationUnsupported,  // OP_UNSUPPORTED
    EBADF,                          // INVALID_HANDLE
    ENOENT,                         // NO_SUCH_PATH
    EEXIST,                         // FILE_ALREADY_EXISTS
    EROFS,                          // WRITE_PROTECT
    msg::NoMediaInDrive,            // NO_MEDIA
    ENOSPC,                         // NO_SPACE_ON_FILESYSTEM
    msg::SftpQuotaExceeded,         // QUOTA_EXCEEDED
    msg::NoSuchUserOrGroup,         // UNKNOWN_PRINCIPAL
    msg::FileInUse,                 // LOCK_CONFLICT
    ENOTEMPTY,                      // DIR_NOT_EMPTY
    ENOTDIR,                        // NOT_A_DIRECTORY
    ENAMETOOLONG,                   // INVALID_FILENAME
    msg::SftpLinkLoop,              // LINK_LOOP
    msg::SftpCannotDelete,          // CANNOT_DELETE
    msg::ParameterIncorrect,        // INVALID_PARAMETER
    msg::SftpFileIsDirectory,       // FILE_IS_A_DIRECTORY
    msg::ByteRangeLockOverlaps,     // BYTE_RANGE_LOCK_CONFLICT
    msg::ByteRangeLockRefused,      // BYTE_RANGE_LOCK_REFUSED
    msg::DeletePending,             // DELETE_PENDING
    EIO,                            // FILE_CORRUPT
    msg::SftpOwnerInvalid,          // OWNER_INVALID
    msg::SftpGroupInvalid,          // GROUP_INVALID
};

SftpReport SftpStatusToReport(uint32_t code, const wchar_t* text) {
  if (code == SSH_FX_OK) return SftpReport();
  SftpReport report(code < std::size(kMessagesByCode) ? kMessagesByCode[code]
                                                      : msg::SftpServerFailure);
  report.AddInsert(text ? text : L"General Failure.");
  report.SetExtraValue(code);
  return report;
}

const wchar_t* GetSftpPacketName(uint8_t type) {
  static constexpr const wchar_t* kRequests[] = {
      L"SFTP_INIT",     L"SFTP_VERSION", L"SFTP_OPEN",   L"SFTP_CLOSE",    L"SFTP_READ",
      L"SFTP_WRITE",    L"SFTP_LSTAT",   L"SFTP_FSTAT",  L"SFTP_SETSTAT",  L"SFTP_FSETSTAT",
      L"SFTP_OPENDIR",  L"SFTP_READDIR", L"SFTP_REMOVE", L"SFTP_MKDIR",    L"SFTP_RMDIR",
      L"SFTP_REALPATH", L"SFTP_STAT",    L"SFTP_RENAME", L"SFTP_READLINK", L"SFTP_SYMLINK",
      L"SFTP_LINK",     L"SFTP_BLOCK",   L"SFTP_UNBLOCK"};
  static constexpr const wchar_t* kReplies[] = {L"SFTP_STATUS", L"SFTP_HANDLE", L"SFTP_DATA",
                                                L"SFTP_NAME", L"SFTP_ATTRS"};
  if (type >= SSH_FXP_INIT && type <= SSH_FXP_UNBLOCK) return kRequests[type - SSH_FXP_INIT];
  if (type >= SSH_FXP_STATUS && type <= SSH_FXP_ATTRS) return kReplies[type - SSH_FXP_STATUS];
  if (type == SSH_FXP_EXTENDED) return L"SFTP_EXTENDED";
  return type == SSH_FXP_EXTENDED_REPLY ? L"SFTP_EXTENDED_REPLY" : L"UNKNOWN_PACKET_TYPE";
}

}  // namespace SSH2
