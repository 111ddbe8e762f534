#pragma once

#include <deque>

#include "server/remote/RemoteTraffic.h"
#include "server/vfs/Status.h"
#include "ssh/sftp/client/SftpChannel.h"

// Reads a remote file. While the client reads it in sequence, ReadAhead requests ever more of the
// following bytes before the client asks for them.
//
// Other programs may change the file meanwhile. So bytes that were read ahead are handed out once,
// and only within a second, and a read-ahead that ends early doesn't mean the end of the file.
class ReadAhead : public std::enable_shared_from_this<ReadAhead> {
 public:
  static constexpr uint64_t kUnknownSize = UINT64_MAX;

  // `size` only tells where to stop reading ahead.
  ReadAhead(SSH2::SftpHandlePointer file, RemoteTrafficPointer traffic, uint64_t size);
  ~ReadAhead();

  // To be called before a request that changes the bytes from `start` to `end` of a file. Every
  // open file drops what it has read ahead there, since it may be the same file under another name.
  static void OnChange(const RemoteTraffic& traffic, uint64_t start, uint64_t end = UINT64_MAX);

  // Completes at once if the bytes are here. Cancels an earlier read that still waits.
  void Read(std::span<uint8_t> buffer, uint64_t offset, Completion<size_t> done);
  void Close();  // cancels a waiting read, which then no longer touches its buffer

 private:
  struct Block;
  struct PendingRead {
    std::span<uint8_t> buffer;
    uint64_t offset;
    Completion<size_t> done;

    uint64_t GetEnd() const { return offset + buffer.size(); }
  };

  void Cancel();
  void Drop(uint64_t start, uint64_t end);
  uint64_t GetAge() const;
  void Serve();
  void DropUseless();
  void SendRequests();
  void OnAnswer(Block& block, const SSH2::SftpReport& report, SSH2::SSHPacket::Bytes data);
  bool IsAnswered() const;
  size_t CopyOut(const PendingRead& read) const;

  const SSH2::SftpHandlePointer file_;
  const RemoteTrafficPointer traffic_;
  uint64_t size_;                              // where reading ahead stops
  std::deque<std::shared_ptr<Block>> blocks_;  // one after the other in the file
  std::optional<PendingRead> pending_;
  bool isServeQueued_ = false;
  uint64_t next_ = 0;  // where the last read ended
  size_t ahead_ = 0;   // how many bytes to request beyond the client's read
};
