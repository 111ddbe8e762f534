#pragma once

#include <deque>

#include "server/remote/RemoteTraffic.h"
#include "server/vfs/Status.h"
#include "server/vfs/WriteGap.h"
#include "ssh/sftp/client/SftpChannel.h"

// Writes to a remote file without waiting for each answer. After a failure, all writes fail until
// Confirm has told a caller of it.
class WriteBehind : public std::enable_shared_from_this<WriteBehind> {
 public:
  WriteBehind(SSH2::SftpHandlePointer file, RemoteTrafficPointer traffic)
      : file_(std::move(file)), traffic_(std::move(traffic)) {}

  // Copies the bytes. Completes at once unless too many bytes wait for the server's answer.
  void Write(SSH2::SSHPacket::Bytes data, uint64_t offset, StatusCompletion done);
  void WriteAsOneRequest(SSH2::SSHPacket::Bytes data, uint64_t offset) {
    traffic_->Flush();
    Send(data, offset);
  }
  // Completes once the server has answered all writes so far, with the first failure since the last
  // Confirm. That may also be the failure of a later write.
  void Confirm(StatusCompletion done);
  const Status& GetOutcome() const { return outcome_; }  // the first failure, if any
  uint64_t GetBytesConfirmed() const { return confirmed_; }
  bool HasGapWithinData() const { return gap_.IsWithinData(); }
  void OnResized(uint64_t size) { gap_.OnResized(size); }

 private:
  struct Waiting {
    uint64_t requests;  // how many must have been answered
    StatusCompletion done;
  };

  void Gather(SSH2::SSHPacket::Bytes data, uint64_t offset);
  void Send(SSH2::SSHPacket::Bytes data, uint64_t offset);
  void OnAnswer(uint64_t request, const SSH2::SftpReport& report, uint64_t offset, size_t size);
  bool HasRoom() const;
  bool IsBusy() const { return isAnswered_.size() >= kMostUnjoined; }
  void AnswerWaiting();

  const SSH2::SftpHandlePointer file_;
  const RemoteTrafficPointer traffic_;
  // Clients write in pieces of any size, and sshd is slow with many small requests. So pieces that
  // come in one turn of the loop are joined, and all pieces while this many requests are under way.
  static constexpr size_t kMostUnjoined = 8;
  std::vector<uint8_t> gathered_;
  uint64_t gatheredOffset_ = 0;
  bool isFlushQueued_ = false;
  // One entry for each request, beginning with the oldest that isn't answered: servers may answer
  // in any order.
  std::deque<bool> isAnswered_;
  uint64_t settled_ = 0;    // number of requests before those of isAnswered_
  uint64_t confirmed_ = 0;  // bytes
  Status outcome_;
  WriteGap gap_;
  std::vector<StatusCompletion> waitingForRoom_;
  std::deque<Waiting> waiting_;  // callers of Confirm
  bool isAnswerQueued_ = false;
};
