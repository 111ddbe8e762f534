#include "server/remote/WriteBehind.h"

#include <algorithm>

#include "server/remote/Later.h"
#include "server/remote/RemoteAnswers.h"

using Bytes = SSH2::SSHPacket::Bytes;

void WriteBehind::Write(Bytes data, uint64_t offset, StatusCompletion done) {
  const size_t longest = file_->GetChannel().GetMaxWriteLength();
  if (gathered_.empty() || offset != gatheredOffset_ + gathered_.size()) traffic_->Flush();
  while (!data.empty() && outcome_.Succeeded()) {
    const Bytes piece = data.first(std::min(data.size(), longest - gathered_.size()));
    if (piece.size() == longest) {
      Send(piece, offset);
    } else {
      Gather(piece, offset);
    }
    if (gathered_.size() >= longest) traffic_->Flush();
    data = data.subspan(piece.size());
    offset += piece.size();
  }
  gap_.OnLost(offset, offset + data.size());  // `data` is empty, unless an earlier write has failed
  if (HasRoom()) return done(outcome_);
  waitingForRoom_.push_back(Later(std::move(done)));
}

void WriteBehind::Gather(Bytes data, uint64_t offset) {
  if (gathered_.empty()) {
    gatheredOffset_ = offset;
    // Any other request on this connection must first send the gathered bytes.
    traffic_->sendGathered = [self = shared_from_this()] {
      self->Send(self->gathered_, self->gatheredOffset_);
      self->gathered_.clear();
    };
  }
  gathered_.insert(gathered_.end(), data.begin(), data.end());
  if (IsBusy() || std::exchange(isFlushQueued_, true)) return;
  GetRemoteLoop().QueueCall([self = shared_from_this()] {
    self->isFlushQueued_ = false;
    self->traffic_->Flush();
  });
}

void WriteBehind::Send(Bytes data, uint64_t offset) {
  const uint64_t request = settled_ + isAnswered_.size();
  isAnswered_.push_back(false);
  traffic_->writtenBehind += data.size();
  const auto self = shared_from_this();
  file_->GetChannel().Write(*file_, offset, data,
                            [=, size = data.size()](const SSH2::SftpReport& report) {
                              self->OnAnswer(request, report, offset, size);
                            });
}

// The limit holds for all files of the connection together. But a file without requests under way
// never waits, since no answer would wake it.
bool WriteBehind::HasRoom() const {
  return !outcome_ || isAnswered_.empty() ||
         traffic_->writtenBehind <= RemoteTraffic::kMostWrittenBehind;
}

void WriteBehind::OnAnswer(uint64_t request, const SSH2::SftpReport& report, uint64_t offset,
                           size_t size) {
  traffic_->writtenBehind -= size;
  isAnswered_[request - settled_] = true;
  for (; !isAnswered_.empty() && isAnswered_.front(); ++settled_) isAnswered_.pop_front();
  if (!gathered_.empty() && !IsBusy()) traffic_->Flush();
  if (report == 0) {
    confirmed_ += size;
    gap_.OnWritten(offset, offset + size);
  } else {
    gap_.OnLost(offset, offset + size);
    // Callers would take "end of file" for the end of a transfer.
    const bool isEnd = report.GetExtraValue() == SSH2::SSH_FX_EOF;
    if (outcome_.Succeeded()) outcome_ = isEnd ? Status(EIO) : ToStatus(report);
  }
  if (HasRoom()) {
    for (const StatusCompletion& done : std::exchange(waitingForRoom_, {})) done(outcome_);
  }
  const bool isDue = !waiting_.empty() && waiting_.front().requests <= settled_;
  if (!isDue || std::exchange(isAnswerQueued_, true)) return;
  // Queued because a caller may then wait for further replies: see Later.h.
  GetRemoteLoop().QueueCall([self = shared_from_this()] {
    self->isAnswerQueued_ = false;
    self->AnswerWaiting();
  });
}

void WriteBehind::Confirm(StatusCompletion done) {
  const uint64_t sent = settled_ + isAnswered_.size();
  // The gathered bytes will be one more request.
  waiting_.push_back({gathered_.empty() ? sent : sent + 1, std::move(done)});
  AnswerWaiting();
}

void WriteBehind::AnswerWaiting() {
  while (!waiting_.empty() && waiting_.front().requests <= settled_) {
    const StatusCompletion done = std::move(waiting_.front().done);
    waiting_.pop_front();
    // Once all callers have been told of a failure, writing may go on: the disk may have room
    // again.
    const bool isOver = waiting_.empty() && isAnswered_.empty();
    done(isOver ? std::exchange(outcome_, {}) : outcome_);
  }
}
