#include "server/remote/ReadAhead.h"

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "server/remote/Later.h"

// One request, and its answer, which may be shorter.
struct ReadAhead::Block {
  Block(RemoteTrafficPointer counted, uint64_t start, uint32_t wanted)
      : traffic(std::move(counted)), offset(start), length(wanted) {
    traffic->readAhead += length;
  }
  Block(const Block&) = delete;
  ~Block() { traffic->readAhead -= length; }

  uint64_t GetEnd() const { return offset + length; }

  const RemoteTrafficPointer traffic;
  const uint64_t offset;
  const uint32_t length;
  std::optional<Status> answer;
  std::vector<uint8_t> data;
};

void ReadAhead::Read(std::span<uint8_t> buffer, uint64_t offset, Completion<size_t> done) {
  Cancel();
  if (offset > INT64_MAX) return done(Status(EINVAL), {});
  if (buffer.empty()) return done({}, 0);
  DropUseless(offset);
  const bool isInSequence = offset == next_ || !blocks_.empty();
  ahead_ = isInSequence
               ? std::min(std::max(2 * ahead_, buffer.size()), RemoteTraffic::kMostReadAheadOfFile)
               : 0;
  reader_ = {buffer, offset, std::move(done)};
  Serve();
}

void ReadAhead::Cancel() {
  if (reader_) Later(std::exchange(reader_, {})->done)(Status(ECANCELED), {});
}

void ReadAhead::Forget() {
  blocks_.clear();
  ahead_ = 0;
  size_ = kUnknownSize;
  if (reader_) AskFor(reader_->offset, reader_->buffer.size());
}

void ReadAhead::Serve() {
  const uint64_t offset = reader_->offset;
  DropUseless(offset);
  AskFor(offset, reader_->buffer.size());
  if (!IsAnswered(offset + reader_->buffer.size())) return;

  const Reader reader = *std::exchange(reader_, {});
  const Status status = *blocks_.front()->answer;
  if (!status) {
    blocks_.pop_front();  // whoever asks again may find that the file has grown
    return reader.done(status, {});
  }
  const size_t count = CopyOut(reader.buffer, offset);
  next_ = offset + count;
  reader.done(status, count);
}

// Leaves either nothing, or first the block with the answer for `offset`.
void ReadAhead::DropUseless(uint64_t offset) {
  while (!blocks_.empty() && blocks_.front()->GetEnd() <= offset) blocks_.pop_front();
  if (blocks_.empty()) return;
  const Block& first = *blocks_.front();
  const bool endsBefore = !first.data.empty() && first.offset + first.data.size() <= offset;
  if (first.offset <= offset && !endsBefore) return;
  blocks_.clear();
  ahead_ = 0;
}

void ReadAhead::AskFor(uint64_t offset, size_t length) {
  constexpr uint32_t kLongestBlock = 128 << 10;
  constexpr size_t kMostBlocks = 256;
  SSH2::SftpChannel& channel = file_->GetChannel();
  const uint64_t longest = std::min(channel.GetMaxReadLength(), kLongestBlock);
  const uint64_t needed = offset + length, wanted = needed + ahead_;

  uint64_t start = blocks_.empty() ? offset : blocks_.back()->GetEnd();
  while (start < wanted && blocks_.size() < kMostBlocks) {
    if (start >= needed && traffic_->readAhead >= RemoteTraffic::kMostReadAhead) return;
    // One block begins right at the end of the file, to learn whether it still is the end.
    if (start > size_ && !blocks_.empty()) return;
    uint64_t size = ahead_ == 0 ? std::min(longest, needed - start) : longest;
    if (start < size_) size = std::min(size, size_ - start);

    const auto block = std::make_shared<Block>(traffic_, start, static_cast<uint32_t>(size));
    blocks_.push_back(block);
    traffic_->Flush();
    channel.Read(*file_, start, block->length,
                 [self = shared_from_this(), block](const auto& report, auto data) {
                   self->OnAnswer(*block, report, data);
                 });
    start += size;
  }
}

void ReadAhead::OnAnswer(Block& block, const SSH2::SftpReport& report,
                         SSH2::SSHPacket::Bytes data) {
  block.answer.emplace(report);
  block.data.assign(data.begin(), data.end());
  if (report == msg::EndOfFile) size_ = std::min(size_, block.offset);
  if (!data.empty() && block.offset >= size_) size_ = kUnknownSize;

  if (!reader_ || std::exchange(isServeQueued_, true)) return;
  GetRemoteLoop().QueueCall([self = shared_from_this()] {
    self->isServeQueued_ = false;
    if (self->reader_) self->Serve();
  });
}

// Up to `end`, or to where a block ends the reading.
bool ReadAhead::IsAnswered(uint64_t end) const {
  for (const auto& block : blocks_) {
    if (!block->answer) return false;
    if (block->GetEnd() >= end || block->data.size() < block->length) break;
  }
  return true;
}

size_t ReadAhead::CopyOut(std::span<uint8_t> buffer, uint64_t offset) const {
  size_t count = 0;
  for (const auto& block : blocks_) {
    const std::span data = std::span(block->data).subspan(offset + count - block->offset);
    const size_t size = std::min(data.size(), buffer.size() - count);
    std::ranges::copy(data.first(size), buffer.data() + count);
    count += size;
    if (count == buffer.size() || block->data.size() < block->length) break;
  }
  return count;
}
