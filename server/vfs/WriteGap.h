#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

// Who sends a whole file does so in writes of this size at least, but for the last one. The lines
// of a log are shorter.
inline constexpr size_t kLeastWriteOfUpload = 16384;

// What writes that failed have left out of a file, by the client's own offsets.
//
// Clients who send a file have many writes under way, and a disk that was full for a moment would
// take the later ones. Some then go by the answer to the last one, and others go on behind the end
// of the file with their next try: the gap would stay. So all that follows is refused, until the
// client does something else, which shows that he has heard of it.
//
// He may write on elsewhere, as programs in mounts do. Then he hears of the gap when he closes the
// file, unless he has written it since.
class WriteGap {
 public:
  // What SFTP's client asks for next, which may come in several parts.
  void Expect(uint64_t from, uint64_t end) {
    const bool goesOn = from == next_;
    isOfUpload_ = (goesOn && isOfUpload_) || end - from >= kLeastWriteOfUpload;
    hasHeard_ |= !goesOn;
    next_ = end;
  }
  void OnLost(uint64_t from, uint64_t end) {
    if (from == end) return;
    const bool isFirst = !IsOpen();
    begin_ = isFirst ? from : std::min(begin_, from);
    end_ = isFirst ? end : std::max(end_, end);
    if (isFirst) hasHeard_ = false;
  }
  void OnWritten(uint64_t from, uint64_t end) {
    written_ = std::max(written_, end);
    if (from <= begin_) begin_ = std::max(begin_, end);
  }
  void OnCut(uint64_t size) {
    end_ = std::min(end_, size);
    written_ = std::min(written_, size);
  }
  bool IsOpen() const { return begin_ < end_; }
  bool EndsUpload() const { return IsOpen() && isOfUpload_ && !hasHeard_; }
  bool IsWithinData() const { return IsOpen() && begin_ < written_; }
  uint64_t GetBegin() const { return begin_; }

 private:
  uint64_t begin_ = 0, end_ = 0;
  uint64_t written_ = 0;  // the end of all that went well
  uint64_t next_ = 0;     // behind the client's latest write
  bool isOfUpload_ = false, hasHeard_ = false;
};
