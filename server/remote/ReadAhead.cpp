#include "server/remote/ReadAhead.h"

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "server/remote/Later.h"
#include "server/remote/RemoteAnswers.h"

// One request and its answer, which may have fewer bytes than were requested.
struct ReadAhead::Block {
  Block(RemoteTrafficPointer counted, uint64_t start, uint32_t wanted)
      : traffic(std::move(counted)), offset(start), length(wanted) {
    traffic->readAhead += length;
  }
  Block(const Block&) = delete;
  ~Block() { traffic->readAhead -= length; }

  uint64_t GetEnd() const { return offset + length; }
  bool IsShort() const { return answer && data.size() < length; }
  void TrimToData() {
    traffic->readAhead -= length - data.size();
    length = static_cast<uint32_t>(data.size());
  }

  const RemoteTrafficPointer traffic;
  const uint64_t offset;
  uint32_t length;
  bool isEarly = false;  // requested before the client asked for these bytes
  std::optional<Status> answer;
  std::vector<uint8_t> data;
  VFileTime arrived = 0;
};

ReadAhead::ReadAhead(SSH2::SftpHandlePointer file, RemoteTrafficPointer traffic, uint64_t size)
    : file_(std::move(file)), traffic_(std::move(traffic)), size_(size) {
  traffic_->readers.insert(this);
}

ReadAhead::~ReadAhead() {
  traffic_->readers.erase(this);
}

void ReadAhead::OnChange(const RemoteTraffic& traffic, uint64_t start, uint64_t end) {
  for (ReadAhead* const reader : traffic.readers) reader->Drop(start, end);
}

void ReadAhead::Drop(uint64_t start, uint64_t end) {
  const auto first = std::ranges::find_if(
      blocks_, [&](const auto& block) { return block->offset < end && block->GetEnd() > start; });
  if (first == blocks_.end()) return;
  blocks_.erase(first, blocks_.end());
  if (!pending_) return;
  ahead_ = 0;  // the change hasn't been sent yet, so reading ahead now would fetch old data
  SendRequests();
}

void ReadAhead::Read(std::span<uint8_t> buffer, uint64_t offset, Completion<size_t> done) {
  constexpr uint64_t kLongestUse = kFileTimeSecond, kSoon = kFileTimeSecond / 10;
  Cancel();
  if (offset > INT64_MAX) return done(Status(EINVAL), {});
  if (buffer.empty()) return done({}, 0);
  pending_ = {buffer, offset, std::move(done)};

  for (const auto& block : blocks_) block->isEarly = true;
  if (offset < next_) blocks_.clear();
  DropUseless();
  const bool isInSequence = offset == next_ || !blocks_.empty();
  const uint64_t age = GetAge();
  if (age > kLongestUse) blocks_.clear();
  // Data that has lain here for longer than kSoon shows that the client is slower than the server:
  // then `ahead_` needn't grow.
  if (!isInSequence || age > kLongestUse) {
    ahead_ = 0;
  } else if (age < kSoon) {
    ahead_ = std::min(std::max(2 * ahead_, buffer.size()), RemoteTraffic::kMostReadAheadOfFile);
  }
  Serve();
}

// For how long the bytes that the client reads next have been here; 0 if they aren't.
uint64_t ReadAhead::GetAge() const {
  const bool isHere = !blocks_.empty() && blocks_.front()->answer;
  return isHere ? VGetElapsedSince(blocks_.front()->arrived) : 0;
}

void ReadAhead::Cancel() {
  if (pending_) Later(std::exchange(pending_, {})->done)(Status(ECANCELED), {});
}

void ReadAhead::Close() {
  Cancel();
  blocks_.clear();
}

void ReadAhead::Serve() {
  DropUseless();
  SendRequests();
  if (!IsAnswered()) return;

  const PendingRead read = *std::exchange(pending_, {});
  const Status status = *blocks_.front()->answer;
  if (!status) return read.done(status, {});
  const size_t count = CopyOut(read);
  next_ = read.offset + count;
  read.done(status, count);
}

// Drops blocks until the first one holds the bytes that the client reads next, or no block is left.
void ReadAhead::DropUseless() {
  // If an early request met the end of the file, the file may have grown since. So what follows the
  // request's data is requested anew.
  const auto shortBlock = std::ranges::find_if(blocks_, [&](const auto& block) {
    return block->isEarly && block->IsShort() && block->offset < pending_->GetEnd();
  });
  if (shortBlock != blocks_.end()) {
    (*shortBlock)->TrimToData();
    blocks_.erase(shortBlock + 1, blocks_.end());
  }
  while (!blocks_.empty() && blocks_.front()->GetEnd() <= pending_->offset) blocks_.pop_front();
  if (!blocks_.empty() && blocks_.front()->offset > pending_->offset) blocks_.clear();
}

void ReadAhead::SendRequests() {
  constexpr uint32_t kLongestBlock = 128 << 10;
  constexpr size_t kMostBlocks = 256;
  SSH2::SftpChannel& channel = file_->GetChannel();
  const uint64_t longest = std::min(channel.GetMaxReadLength(), kLongestBlock);
  const uint64_t needed = pending_->GetEnd();
  const uint64_t limit = ahead_ == 0 ? needed : std::max(needed, size_);
  const uint64_t wanted = std::min(needed + ahead_, limit);

  uint64_t start = blocks_.empty() ? pending_->offset : blocks_.back()->GetEnd();
  while (start < wanted && blocks_.size() < kMostBlocks) {
    if (start >= needed && traffic_->readAhead >= RemoteTraffic::kMostReadAhead) return;
    const auto block = std::make_shared<Block>(
        traffic_, start, static_cast<uint32_t>(std::min(longest, limit - start)));
    blocks_.push_back(block);
    traffic_->Flush();
    channel.Read(*file_, start, block->length,
                 [self = shared_from_this(), block](const auto& report, auto data) {
                   self->OnAnswer(*block, report, data);
                 });
    start = block->GetEnd();
  }
}

void ReadAhead::OnAnswer(Block& block, const SSH2::SftpReport& report,
                         SSH2::SSHPacket::Bytes data) {
  block.answer = ToStatus(report);
  block.data.assign(data.begin(), data.end());
  block.arrived = VGetMonotonicTime();
  if (report == msg::EndOfFile) size_ = std::min(size_, block.offset);
  if (!data.empty() && block.offset >= size_) size_ = kUnknownSize;

  if (!pending_ || std::exchange(isServeQueued_, true)) return;
  GetRemoteLoop().QueueCall([self = shared_from_this()] {
    self->isServeQueued_ = false;
    if (self->pending_) self->Serve();
  });
}

// Whether all blocks of the client's read are here, or all up to one with fewer bytes than were
// requested.
bool ReadAhead::IsAnswered() const {
  for (const auto& block : blocks_) {
    if (!block->answer) return false;
    if (block->GetEnd() >= pending_->GetEnd() || block->IsShort()) break;
  }
  return true;
}

size_t ReadAhead::CopyOut(const PendingRead& read) const {
  size_t count = 0;
  for (const auto& block : blocks_) {
    const std::span data = std::span(block->data).subspan(read.offset + count - block->offset);
    const size_t size = std::min(data.size(), read.buffer.size() - count);
    std::ranges::copy(data.first(size), read.buffer.data() + count);
    count += size;
    if (count == read.buffer.size() || block->IsShort()) break;
  }
  return count;
}
