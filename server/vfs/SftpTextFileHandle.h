#pragma once

#include "server/vfs/SftpFileHandle.h"

// A file opened as text: it is read and written in one go from wherever the last operation or a
// seek left it, and offsets don't count. The text itself isn't changed.
class SftpTextFileHandle final : public SftpFileHandle {
 public:
  using SftpFileHandle::SftpFileHandle;

  void Read(std::span<uint8_t> buffer, uint64_t offset, Counting counting,
            Completion<size_t> done) override;
  void Write(SSH2::SSHPacket::Bytes data, IUnknown* holder, uint64_t offset,
             StatusCompletion done) override;

  // To the start of a line; the first one is 0. There is none after the last line feed but an empty
  // one. A line that isn't there fails with msg::EndOfFile, and nothing moves.
  Status TextSeek(uint64_t line);

 private:
  uint64_t position_ = 0;
};
