#pragma once

#include <deque>

#include "server/vfs/IVirtualRootBackEnd.h"
#include "ssh/sftp/client/SftpChannel.h"

// A directory of a remote root. Once the client has begun to list it, the listing is read ahead.
class RemoteSftpDirectoryHandle final : public IDirectoryHandle {
 public:
  // `path` is in the form that the functions of `backEnd` take.
  RemoteSftpDirectoryHandle(VirtualFileSystem& owner, IVirtualRootBackEnd& backEnd,
                            SSH2::SftpChannel& channel, const VString& path);

  using EntriesCompletion = std::function<void(const Status&, std::vector<DirectoryEntry>)>;
  void Open(StatusCompletion done) override;
  void GetNextEntries(size_t count, EntriesCompletion done) override;
  void Stat(uint32_t attributes, AttribCompletion done) override;
  void ApplyAttributes(const SSH2::SftpAttrib& attributes, StatusCompletion done) override;
  Status Close(uint32_t reason) override;  // doesn't wait for the server

 private:
  using Self = VUnknownPointer<RemoteSftpDirectoryHandle>;

  struct PendingEntriesRequest {
    size_t count;
    EntriesCompletion done;
  };

  void OnNames(const SSH2::SftpReport& report, std::vector<SSH2::SftpName> names);
  void Proceed();

  const VUnknownPointer<IVirtualRootBackEnd> backEnd_;
  const SSH2::SftpChannelPointer channel_;
  const VString path_;
  SSH2::SftpHandlePointer directory_;  // null unless it is open
  bool isReading_ = false;
  Status end_;  // success while the server may send more entries, then NoMoreFiles or a failure
  std::deque<DirectoryEntry> entries_;
  std::deque<PendingEntriesRequest> pending_;
};
