#pragma once

#include <deque>

#include "server/remote/RemoteTraffic.h"
#include "server/vfs/Status.h"
#include "ssh/sftp/client/SftpChannel.h"

// Reads a remote file. While it is read in sequence, ever more of what follows is asked for early.
class ReadAhead : public std::enable_shared_from_this<ReadAhead> {
 public:
  static constexpr uint64_t kUnknownSize = UINT64_MAX;

  // `size` only says where reading ahead is of no use.
  ReadAhead(SSH2::SftpHandlePointer file, RemoteTrafficPointer traffic, uint64_t size)
      : file_(std::move(file)), traffic_(std::move(traffic)), size_(size) {}

  // Completes at once when the bytes are here. A read that is still waiting is cancelled.
  void Read(std::span<uint8_t> buffer, uint64_t offset, Completion<size_t> done);
  void Cancel();  // the buffer of a waiting read isn't touched any more
  void Forget();  // what was read ahead, because the file changes

 private:
  struct Block;
  struct Reader {
    std::span<uint8_t> buffer;
    uint64_t offset;
    Completion<size_t> done;
  };

  void Serve();
  void DropUseless(uint64_t offset);
  void AskFor(uint64_t offset, size_t length);
  void OnAnswer(Block& block, const SSH2::SftpReport& report, SSH2::SSHPacket::Bytes data);
  bool IsAnswered(uint64_t end) const;
  size_t CopyOut(std::span<uint8_t> buffer, uint64_t offset) const;

  const SSH2::SftpHandlePointer file_;
  const RemoteTrafficPointer traffic_;
  uint64_t size_;
  std::deque<std::shared_ptr<Block>> blocks_;  // one after the other in the file
  std::optional<Reader> reader_;
  bool isServeQueued_ = false;
  uint64_t next_ = 0;  // where the last read ended
  size_t ahead_ = 0;
};
