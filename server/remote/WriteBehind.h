#pragma once

#include <deque>

#include "server/remote/RemoteTraffic.h"
#include "server/vfs/UploadTurn.h"
#include "ssh/sftp/client/SftpChannel.h"

// Writes to a remote file without waiting for each answer. The first failure ends all later writes
// until somebody has been told of it.
class WriteBehind : public std::enable_shared_from_this<WriteBehind> {
 public:
  // An upload has a turn.
  WriteBehind(SSH2::SftpHandlePointer file, RemoteTrafficPointer traffic,
              std::shared_ptr<UploadTurn> turn)
      : file_(std::move(file)), traffic_(std::move(traffic)), turn_(std::move(turn)) {}

  // Copies the bytes. Completes at once unless too much is unconfirmed.
  void Write(SSH2::SSHPacket::Bytes data, uint64_t offset, StatusCompletion done);
  // Completes once all that was written has been answered, with the first failure. That may also be
  // one of a later write that was under way.
  void Confirm(StatusCompletion done);
  const Status& GetFailure() const { return failure_; }
  uint64_t GetBytesConfirmed() const { return confirmed_; }
  // The first place that a failed write has left out, with something of this upload behind it: a
  // disk may be full for a moment. `end` is where all of it ends.
  struct Gap {
    uint64_t begin, end;
  };
  std::optional<Gap> FindGap() const {
    return lost_ && *lost_ < end_ ? std::optional(Gap{*lost_, end_}) : std::nullopt;
  }
  bool MayGetGap() const { return !isAnswered_.empty() && settled_ + isAnswered_.size() > 1; }

 private:
  struct Waiting {
    uint64_t requests;  // that must have been answered
    StatusCompletion done;
  };

  void Gather(SSH2::SSHPacket::Bytes data, uint64_t offset);
  void Send(SSH2::SSHPacket::Bytes data, uint64_t offset);
  void OnAnswer(uint64_t request, const SSH2::SftpReport& report, uint64_t offset, size_t size);
  bool HasRoom() const;
  void AnswerWaiting();

  const SSH2::SftpHandlePointer file_;
  const RemoteTrafficPointer traffic_;
  const std::shared_ptr<UploadTurn> turn_;
  // Clients' writes arrive in pieces of any size: those of one turn of the loop are joined.
  std::vector<uint8_t> gathered_;
  uint64_t gatheredOffset_ = 0;
  bool isFlushQueued_ = false;
  // The requests under way, which a server may answer in any order.
  std::deque<bool> isAnswered_;
  uint64_t settled_ = 0;    // requests before those
  uint64_t confirmed_ = 0;  // bytes
  Status failure_;
  std::optional<uint64_t> lost_;  // the first byte that a write has failed for
  uint64_t end_ = 0;              // of what has arrived
  std::vector<StatusCompletion> waitingForRoom_;
  std::deque<Waiting> waiting_;
  bool isAnswerQueued_ = false;
};
