#pragma once

#include "server/vfs/LocalFileHandle.h"

// A file opened in text mode: reads and writes are sequential and ignore their offsets. Line ends
// are not converted.
class SftpTextFileHandle final : public LocalFileHandle {
 public:
  using LocalFileHandle::LocalFileHandle;

  void Read(std::span<uint8_t> buffer, uint64_t offset, Counting counting,
            Completion<size_t> done) override;
  void WriteData(SSH2::SSHPacket::Bytes data, uint64_t offset, StatusCompletion done) override;

  // Moves to the start of a line, counted from 0. If the file has fewer lines, this fails with
  // msg::EndOfFile, and the position stays.
  Status TextSeek(uint64_t line);

 private:
  uint64_t position_ = 0;
};
