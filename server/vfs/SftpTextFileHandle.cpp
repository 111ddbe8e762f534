/*
 * Reads, writes and line seeks share one position, which goes to the base class in place of the
 * client's offset.
 */
#include "server/vfs/SftpTextFileHandle.h"

#include <algorithm>
#include <utility>

void SftpTextFileHandle::Read(std::span<uint8_t> buffer, uint64_t, Counting counting,
                              Completion<size_t> done) {
  size_t count;
  const Status status = ReadAt(buffer, position_, counting, count);
  position_ += count;
  done(status, status ? std::optional(count) : std::nullopt);
}

void SftpTextFileHandle::WriteData(SSH2::SSHPacket::Bytes data, uint64_t, StatusCompletion done) {
  // The position moves on before the write is done, so a write that comes meanwhile lands behind
  // this one. A failure doesn't move it back.
  const uint64_t offset = std::exchange(position_, position_ + data.size());
  LocalFileHandle::WriteData(data, offset, std::move(done));
}

Status SftpTextFileHandle::TextSeek(uint64_t line) {
  if (const Status status = CheckRegularFile(); !status) return status;
  uint8_t block[4096];
  uint64_t offset = 0;
  while (line > 0) {
    if (const Status status = CheckStillWanted(); !status) return status;
    size_t count;
    const Status status = ReadAt(block, offset, Counting::Transfer, count);
    if (!status) return status;
    const uint8_t* at = block;
    const uint8_t* const end = block + count;
    while (line > 0 && (at = std::find(at, end, '\n')) != end) {
      ++at;
      --line;
    }
    offset += static_cast<uint64_t>(at - block);
  }
  position_ = offset;
  return {};
}
