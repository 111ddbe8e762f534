#pragma once

#include <vector>

#include "ssh/packet/SSHPacket.h"

namespace SSH2 {

// Cuts a byte stream into records of a uint32 length and as many bytes, as SFTP and agents send
// them.
class FrameReader {
 public:
  enum class Result { Complete, NeedsMore, TooLong };
  enum class Start { AtRecord, AfterText };

  // A record longer than `limit` ends the stream; nothing is allocated for it. AfterText skips what
  // a shell's start-up files print before the first record: everything up to a zero byte, with
  // which every valid length begins.
  explicit FrameReader(uint32_t limit, Start start = Start::AtRecord);

  // Removes the next record from the front of `data`. An incomplete record is buffered and
  // continued at the next call. `record` may lie in `data`; if not, it is valid until that call.
  Result Next(SSHPacket::Bytes& data, SSHPacket::Bytes& record);

  // Next in two steps, for callers that stream large records. Peek returns the start of the next
  // record, length field included, once `size` bytes or the whole record have arrived; Take skips
  // those bytes. The caller reads the rest of the record from `data` itself.
  Result Peek(SSHPacket::Bytes& data, size_t size, SSHPacket::Bytes& start);
  void Take(SSHPacket::Bytes& data, size_t size);

 private:
  SSHPacket::Bytes Gather(SSHPacket::Bytes& data, size_t size);

  const uint32_t limit_;
  bool skipsText_;
  bool isDone_ = false;             // collected_ was returned to the caller
  std::vector<uint8_t> collected_;  // a record's beginning, its length included
};

}  // namespace SSH2
