#include "server/remote/WriteBehind.h"

#include <algorithm>

#include "server/remote/Later.h"

using Bytes = SSH2::SSHPacket::Bytes;

void WriteBehind::Write(Bytes data, uint64_t offset, StatusCompletion done) {
  const size_t longest = file_->GetChannel().GetMaxWriteLength();
  if (gathered_.empty() || offset != gatheredOffset_ + gathered_.size()) traffic_->Flush();
  while (!data.empty() && failure_.Succeeded()) {
    const Bytes piece = data.first(std::min(data.size(), longest - gathered_.size()));
    piece.size() == longest ? Send(piece, offset) : Gather(piece, offset);
    if (gathered_.size() >= longest) traffic_->Flush();
    data = data.subspan(piece.size());
    offset += piece.size();
  }
  if (HasRoom()) return done(failure_);
  waitingForRoom_.push_back(Later(std::move(done)));
}

void WriteBehind::Gather(Bytes data, uint64_t offset) {
  if (gathered_.empty()) {
    gatheredOffset_ = offset;
    traffic_->sendGathered = [self = shared_from_this()] {
      if (self->failure_.Succeeded()) self->Send(self->gathered_, self->gatheredOffset_);
      self->gathered_.clear();
    };
  }
  gathered_.insert(gathered_.end(), data.begin(), data.end());
  if (std::exchange(isFlushQueued_, true)) return;
  GetRemoteLoop().QueueCall([self = shared_from_this()] {
    self->isFlushQueued_ = false;
    self->traffic_->Flush();
  });
}

void WriteBehind::Send(Bytes data, uint64_t offset) {
  ++unanswered_;
  traffic_->writtenBehind += data.size();
  file_->GetChannel().Write(*file_, offset, data,
                            [self = shared_from_this(), size = data.size()](
                                const SSH2::SftpReport& report) { self->OnAnswer(report, size); });
}

// A file that waited for the answers to others would never hear of them.
bool WriteBehind::HasRoom() const {
  return !failure_ || unanswered_ == 0 ||
         traffic_->writtenBehind <= RemoteTraffic::kMostWrittenBehind;
}

void WriteBehind::OnAnswer(const SSH2::SftpReport& report, size_t size) {
  --unanswered_;
  traffic_->writtenBehind -= size;
  if (report == 0) {
    confirmed_ += size;
  } else if (failure_.Succeeded()) {
    // Callers take the end of a file for the end of a transfer.
    failure_ = report.GetExtraValue() == SSH2::SSH_FX_EOF ? Status(EIO) : Status(report);
  }
  if (HasRoom()) {
    for (const StatusCompletion& done : std::exchange(waitingForRoom_, {})) done(failure_);
  }
  if (unanswered_ == 0 && waitingForAll_) std::exchange(waitingForAll_, {})(failure_);
}

void WriteBehind::WhenSettled(StatusCompletion done) {
  if (unanswered_ == 0) return done(failure_);
  waitingForAll_ = Later(std::move(done));
}
