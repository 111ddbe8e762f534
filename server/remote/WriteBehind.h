#pragma once

#include "server/remote/RemoteTraffic.h"
#include "server/vfs/Status.h"
#include "ssh/sftp/client/SftpChannel.h"

// Writes to a remote file without waiting for each answer. The first failure stays: it ends all
// later writes, and whoever closes the file must ask for it.
class WriteBehind : public std::enable_shared_from_this<WriteBehind> {
 public:
  WriteBehind(SSH2::SftpHandlePointer file, RemoteTrafficPointer traffic)
      : file_(std::move(file)), traffic_(std::move(traffic)) {}

  // Copies the bytes. Completes at once unless too much is unconfirmed.
  void Write(SSH2::SSHPacket::Bytes data, uint64_t offset, StatusCompletion done);
  // Completes, with the first failure, once all that was sent has been answered.
  void WhenSettled(StatusCompletion done);
  const Status& GetFailure() const { return failure_; }
  uint64_t GetBytesConfirmed() const { return confirmed_; }

 private:
  void Gather(SSH2::SSHPacket::Bytes data, uint64_t offset);
  void Send(SSH2::SSHPacket::Bytes data, uint64_t offset);
  void OnAnswer(const SSH2::SftpReport& report, size_t size);
  bool HasRoom() const;

  const SSH2::SftpHandlePointer file_;
  const RemoteTrafficPointer traffic_;
  // Clients' writes arrive in pieces of any size: those of one turn of the loop are joined.
  std::vector<uint8_t> gathered_;
  uint64_t gatheredOffset_ = 0;
  bool isFlushQueued_ = false;
  size_t unanswered_ = 0;  // requests
  uint64_t confirmed_ = 0;
  Status failure_;
  std::vector<StatusCompletion> waitingForRoom_;
  StatusCompletion waitingForAll_;
};
