#pragma once

#include <deque>

#include "server/remote/RemoteTraffic.h"
#include "server/vfs/Status.h"
#include "ssh/sftp/client/SftpChannel.h"

// Reads a remote file. While the client reads it in sequence, ever more of what follows is asked
// for early.
//
// Others may change the file meanwhile. So bytes that were read ahead are handed out once, and
// within a second, and never tell where the file ends.
class ReadAhead : public std::enable_shared_from_this<ReadAhead> {
 public:
  static constexpr uint64_t kUnknownSize = UINT64_MAX;

  // `size` is only a hint where reading ahead ends.
  ReadAhead(SSH2::SftpHandlePointer file, RemoteTrafficPointer traffic, uint64_t size);
  ~ReadAhead();

  // To be called before a request that changes these bytes of a file. Other handles may have the
  // same file open, under any name: all of them drop what they have read ahead there.
  static void OnChange(const RemoteTraffic& traffic, uint64_t start, uint64_t end = UINT64_MAX);

  // Completes at once if the bytes are here. An earlier read that still waits is cancelled.
  void Read(std::span<uint8_t> buffer, uint64_t offset, Completion<size_t> done);
  void Close();  // a waiting read no longer touches its buffer

 private:
  struct Block;
  struct Reader {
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
  void Ask();
  void OnAnswer(Block& block, const SSH2::SftpReport& report, SSH2::SSHPacket::Bytes data);
  bool IsAnswered() const;
  size_t CopyOut(const Reader& reader) const;

  const SSH2::SftpHandlePointer file_;
  const RemoteTrafficPointer traffic_;
  uint64_t size_;
  std::deque<std::shared_ptr<Block>> blocks_;  // one after the other in the file
  std::optional<Reader> reader_;
  bool isServeQueued_ = false;
  uint64_t next_ = 0;  // where the last read ended
  size_t ahead_ = 0;
};
