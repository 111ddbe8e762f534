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

  // A longer record than `limit` ends the stream, and nothing is allocated for it. AfterText passes
  // over what a shell's start-up files print before the first record: all up to a byte 0, which an
  // acceptable length begins with.
  explicit FrameReader(uint32_t limit, Start start = Start::AtRecord);

  // Takes the next record from the front of `data`. When only its beginning is there, takes that
  // and goes on with it at the next call. `record` is valid until then, and no longer than the
  // bytes of `data`.
  Result Next(SSHPacket::Bytes& data, SSHPacket::Bytes& record);

  // The same in two steps, for those who don't want every record whole. Peek shows the next one
  // from its length on, as soon as `size` bytes of it are there, or all; Take then passes over what
  // was shown. The rest of a record that is taken in part is the caller's to take from `data`.
  Result Peek(SSHPacket::Bytes& data, size_t size, SSHPacket::Bytes& start);
  void Take(SSHPacket::Bytes& data, size_t size);

 private:
  SSHPacket::Bytes Gather(SSHPacket::Bytes& data, size_t size);

  const uint32_t limit_;
  bool skipsText_;
  bool isDone_ = false;             // what is collected was handed out
  std::vector<uint8_t> collected_;  // a record's beginning, its length included
};

}  // namespace SSH2
