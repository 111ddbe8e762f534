// Locks on parts of files, and watches on directories.

#include "Library/VUtils/log/VersionText.h"
#include "ssh/sftp/client/SftpChannel.h"

namespace SSH2 {

// Asks the server to lock and unlock ranges of open files and to watch a directory. Block and
// Unblock yield a status and need version 6; OpenDirectoryChanges yields a handle and needs an
// extension. Where that is lacking, a null request is passed on, so the sink hears of the failure
// in the usual way and not from inside the call.
void SftpChannel::Block(const SftpHandleRep& handle, uint64_t offset, uint64_t length,
                        uint32_t mask, StatusSink sink) {
  const SSHPacketPointer request = Begin(SSH_FXP_BLOCK, handle);
  request->PutUInt64(offset);
  request->PutUInt64(length);
  request->PutUInt32(mask);
  SendForStatus(version_ >= 6 ? request : SSHPacketPointer(), std::move(sink));
}

void SftpChannel::Unblock(const SftpHandleRep& handle, uint64_t offset, uint64_t length,
                          StatusSink sink) {
  const SSHPacketPointer request = Begin(SSH_FXP_UNBLOCK, handle);
  request->PutUInt64(offset);
  request->PutUInt64(length);
  SendForStatus(version_ >= 6 ? request : SSHPacketPointer(), std::move(sink));
}

void SftpChannel::OpenDirectoryChanges(const VString& path, bool includesSubtree, uint32_t filter,
                                       uint32_t bufferSize, HandleSink sink) {
  if (!info_.IsExtensionSupported("read-directory-changes@" VENDOR_DOMAIN)) {
    return SendForHandle({}, std::move(sink));
  }
  const SSHPacketPointer request =
      Begin(SSH_FXP_OPENDIR, path, kLevelServices, L"SEND : OpenDir for OpenDirectoryChange on %1");
  // These three fields follow the path, where the request of a plain OpenDir ends.
  request->PutBoolean(includesSubtree);
  request->PutUInt32(filter);
  request->PutUInt32(bufferSize);
  SendForHandle(request, std::move(sink));
}

}  // namespace SSH2
