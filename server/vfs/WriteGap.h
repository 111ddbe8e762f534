#pragma once

#include <algorithm>
#include <cstdint>

// The part of a file that is missing because writes failed. A client with many writes in flight,
// such as sftp, may look at the last answer only, and that write can succeed on a disk that was
// full a moment before. So closing the file fails if there is data behind the missing part, unless
// the client has written that part since. After losses in two places it fails even if the client
// has written both again.
class WriteGap {
 public:
  void OnLost(uint64_t from, uint64_t end) {
    if (from == end) return;
    const bool isFirst = !IsOpen();
    begin_ = isFirst ? from : std::min(begin_, from);
    end_ = isFirst ? end : std::max(end_, end);
  }
  void OnWritten(uint64_t from, uint64_t end) {
    if (from == end) return;
    written_ = std::max(written_, end);
    if (from <= begin_) begin_ = std::max(begin_, end);
  }
  void OnResized(uint64_t size) {
    end_ = std::min(end_, size);
    written_ = std::min(written_, size);
  }
  bool IsOpen() const { return begin_ < end_; }
  bool IsWithinData() const { return IsOpen() && begin_ < written_; }

 private:
  uint64_t begin_ = 0, end_ = 0;
  uint64_t written_ = 0;  // where the successful writes end
};
