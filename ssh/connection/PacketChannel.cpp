#include "ssh/connection/PacketChannel.h"

#include <string.h>

#include <algorithm>
#include <cassert>

#include "CommonCrypto/primitives/ByteOrder.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "ssh/packet/ConnectionMessages.h"
#include "ssh/packet/PacketTrace.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

static constexpr size_t kMostUnsent = 4 << 20, kMostDeferred = 1000;  // beyond them, input waits
static constexpr size_t kLengthSize = 4;
static constexpr uint32_t kLongestStreamed = 0xFFFFFF;
static constexpr uint64_t kLongestTurn = kFileTimeSecond / 10;
static constexpr uint64_t kLongestWorkAfterClose = 2 * kFileTimeSecond;

// A piece of a record as a message of its own. Its bytes are copied once: to where the transport
// encrypts them.
class PacketChannel::DataMessage final : public VUnknown<ISSHPacket> {
 public:
  DataMessage(PacketChannel& channel, SSHPacketPointer record, size_t offset, uint32_t size)
      : channel_(VUnknownPointer<PacketChannel>::Retain(&channel)),
        record_(std::move(record)),
        data_(record_->GetView().subspan(offset, size)),
        recipient_(channel.channel_->GetRemoteChannel()) {}

  size_t Prepare() override { return GetSize(); }
  void CopyPayload(uint8_t* out) const override {
    out[0] = SSH_MSG_CHANNEL_DATA;
    StoreBig(out + 1, recipient_);
    StoreBig(out + 5, static_cast<uint32_t>(data_.size()));
    memcpy(out + kHeadSize, data_.data(), data_.size());
  }
  uint8_t GetMessageNumber() const override { return SSH_MSG_CHANNEL_DATA; }
  void Send() override { channel_->OnSent(data_.size()); }
  void Trace(int level, const wchar_t* prefix, IDebugOutput& output) const override {
    if (output.GetDebugLevel() < level) return;
    std::vector<uint8_t> payload(GetSize());
    CopyPayload(payload.data());
    TracePayload(payload, ChannelData::Hide, level, prefix, output);
  }

 private:
  static constexpr size_t kHeadSize = 9;  // number, recipient and length

  size_t GetSize() const { return kHeadSize + data_.size(); }

  const VUnknownPointer<PacketChannel> channel_;
  const SSHPacketPointer record_;
  const SSHPacket::Bytes data_;
  const uint32_t recipient_;
};

PacketChannel::PacketChannel(IPacketPump& pump, IChannelProcessor& channel,
                             bool closesWithExitStatus, uint32_t longestRecord)
    : pump_(pump),
      channel_(VUnknownPointer<IChannelProcessor>::Retain(&channel)),
      closesWithExitStatus_(closesWithExitStatus),
      longestRecord_(longestRecord),
      records_(kLongestStreamed, FrameReader::Start::AfterText) {  // a shell may print some first
  channel.SetSink(this);
}

void PacketChannel::SetSink(IPacketChannelSink* sink) {
  sink_ = sink;
}

void PacketChannel::EnableStreaming(size_t headerSize) {
  headerSize_ = std::max(headerSize, kLengthSize);
}

// ---- Output. ----

void PacketChannel::QueuePacket(SSHPacketPointer record, IQueueProgress* progress) {
  if (!channel_ || isClosing_ || isClosed_) return;
  record->PutUInt32At(0, static_cast<uint32_t>(record->GetLength() - kLengthSize));
  unsent_ += record->GetLength();
  queue_.push_back({std::move(record), VUnknownPointer<IQueueProgress>::Retain(progress)});
  Flush();
}

// Sends as much as the peer's window allows.
void PacketChannel::Flush() {
  if (queue_.empty() || isAskingProgress_ || !channel_ || !channel_->IsOpen()) return;
  const auto self = VUnknownPointer<PacketChannel>::Retain(this);
  const OutputHold hold(pump_);
  while (!queue_.empty() && channel_ && channel_->IsOpen()) {
    if (!StartFirst()) continue;
    const SSHPacketPointer record = queue_.front().record;
    const auto progress = queue_.front().progress;
    const size_t offset = sentOfFirst_;
    const auto size = static_cast<uint32_t>(std::min<size_t>(
        {record->GetLength() - offset, channel_->GetRemoteWindow(), channel_->GetRemoteMaxData()}));
    if (size == 0) return;
    channel_->ConsumeRemoteWindow(size);
    sentOfFirst_ += size;
    if (sentOfFirst_ == record->GetLength()) {
      queue_.pop_front();
      sentOfFirst_ = 0;
    }
    channel_->SendPacket(MakeObject<DataMessage>(*this, record, offset, size));
    if (progress) progress->OnSent();
  }
}

// False when the queue or the channel may have changed: Flush must look again.
bool PacketChannel::StartFirst() {
  const auto progress = queue_.front().progress;
  if (!progress || std::exchange(queue_.front().isStarted, true)) return true;
  isAskingProgress_ = true;
  const bool isWanted = progress->OnStarting();
  isAskingProgress_ = false;
  if (!isWanted && !queue_.empty()) {
    unsent_ -= queue_.front().record->GetLength();
    queue_.pop_front();
  }
  return false;
}

void PacketChannel::OnSent(size_t bytes) {
  unsent_ -= bytes;
  if (HasUnread()) ReadKept();
}

void PacketChannel::OnWindowAdjust() {
  Flush();
  ReadKept();  // after an EOF, closes the channel if the queue is empty
}

void PacketChannel::EndDeferral() {
  assert(deferred_ > 0);  // below 0, input would wait for ever
  --deferred_;
  ReadKept();
}

// ---- Input. ----

bool PacketChannel::CanRead() const {
  if (!sink_ || isPaused_ || dropsInput_) return false;
  return isClosed_ || (!IsYielding() && unsent_ < kMostUnsent && deferred_ < kMostDeferred);
}

void PacketChannel::OnChannelReceive(SSHPacket::Bytes data, SSHPacket& holder) {
  if (!sink_ || dropsInput_) return;
  if (kept_.empty()) Read(data, holder);
  Keep(data);
  FinishReading();
}

void PacketChannel::Keep(SSHPacket::Bytes data) {
  constexpr size_t kBlockSize = 64 * 1024;
  while (!data.empty()) {
    if (kept_.empty() || kept_.back().size() == kBlockSize) {
      kept_.emplace_back().reserve(kBlockSize);
    }
    std::vector<uint8_t>& block = kept_.back();
    const size_t size = std::min(data.size(), kBlockSize - block.size());
    block.insert(block.end(), data.begin(), data.begin() + size);
    data = data.subspan(size);
  }
}

void PacketChannel::ResumeInput() {
  isPaused_ = false;
  ReadKept();
}

void PacketChannel::ReadKept() {
  if (isReading_) return;  // the call in progress goes on
  const auto self = VUnknownPointer<PacketChannel>::Retain(this);
  do {
    SSHPacket::Bytes data;
    if (!kept_.empty()) data = SSHPacket::Bytes(kept_.front()).subspan(readOfFirst_);
    SSHPacket holder = SSHPacket::View(data);
    Read(data, holder);
    if (kept_.empty()) break;
    readOfFirst_ = kept_.front().size() - data.size();
    if (!data.empty()) break;
    kept_.pop_front();
    readOfFirst_ = 0;
  } while (!kept_.empty() && CanRead());
  FinishReading();
}

// Takes from `data` what can be read now.
void PacketChannel::Read(SSHPacket::Bytes& data, SSHPacket& holder) {
  const size_t size = data.size();
  isReading_ = true;
  try {
    while (CanRead()) {
      const VFileTime start = VGetMonotonicTime();
      if (!ReadNext(data, holder)) break;
      CountWork(start);
    }
  } catch (const SSHPacketError&) {
    OnInvalidRecord();
  }
  isReading_ = false;
  consumed_.Add(size - data.size());
}

void PacketChannel::CountWork(VFileTime start) {
  workTime_ += VGetElapsedSince(start);
  if (isClosed_) {
    if (workTime_ > kLongestWorkAfterClose) dropsInput_ = true;
  } else if (yield_ && workTime_ > kLongestTurn) {
    workTime_ = 0;
    Yield();
  }
}

// A call in the loop's queue, or a timer that is due already, would run before the loop polls
// again.
void PacketChannel::Yield() {
  yield_->SetMilliseconds(
      1, [self = VUnknownPointer<PacketChannel>::Retain(this)] { self->ReadKept(); });
}

void PacketChannel::EndYield() {
  const auto self = VUnknownPointer<PacketChannel>::Retain(this);
  if (yield_) yield_->Cancel();
  ReadKept();
}

// False when more has to come first.
bool PacketChannel::ReadNext(SSHPacket::Bytes& data, SSHPacket& holder) {
  if (streamLeft_) return ReadStream(data, holder);
  const auto sink = sink_;
  SSHPacket::Bytes start;
  if (!wasOffered_) {
    if (!Peek(data, std::max(headerSize_, kLengthSize), start)) return false;
    SSHPacket header = SSHPacket::View(start);
    if (start.size() == headerSize_ && sink->IsStreamed(header)) {
      streamLeft_ = kLengthSize + LoadBig<uint32_t>(start.data()) - headerSize_;
      records_.Take(data, headerSize_);
      header.SetReadPosition(0);
      sink->OnStreamHeader(header);
      return true;
    }
    if (LoadBig<uint32_t>(start.data()) > longestRecord_) throw SSHPacketError();
    wasOffered_ = true;
  }
  if (!Peek(data, SIZE_MAX, start)) return false;
  wasOffered_ = false;
  records_.Take(data, start.size());
  SSHPacket record = SSHPacket::View(start);
  sink->OnPacket(record);
  return true;
}

bool PacketChannel::ReadStream(SSHPacket::Bytes& data, SSHPacket& holder) {
  const auto sink = sink_;
  if (*streamLeft_ == 0) {
    streamLeft_.reset();
    sink->OnStreamEnd();
    return true;
  }
  if (data.empty()) return false;
  const SSHPacket::Bytes piece = data.first(std::min(data.size(), *streamLeft_));
  data = data.subspan(piece.size());
  *streamLeft_ -= piece.size();
  sink->OnStreamData(piece, holder);
  return true;
}

bool PacketChannel::Peek(SSHPacket::Bytes& data, size_t size, SSHPacket::Bytes& start) {
  const FrameReader::Result result = records_.Peek(data, size, start);
  if (result == FrameReader::Result::TooLong) OnInvalidRecord();
  return result == FrameReader::Result::Complete;
}

void PacketChannel::OnInvalidRecord() {
  if (!reason_) {
    reason_.emplace(msg::ChannelProtocolError).With(GetDescription());
    reason_->AddMessageInsert(msg::PacketInvalid);
  }
  Close(/*sendExitStatus=*/false);
}

// Enlarges the peer's window by the records that were read. A close or an EOF that came while
// records were still unread takes effect once none are left.
void PacketChannel::FinishReading() {
  if (isReading_) return;
  if (dropsInput_ || !sink_) {
    kept_.clear();
    readOfFirst_ = 0;
    streamLeft_.reset();
  }
  Acknowledge();
  if (isPaused_ || HasUnread()) return;
  if (isClosed_) {
    channel_.Release();
    if (const auto sink = std::move(sink_)) sink->OnClose(*reason_);
  } else if (hasEof_ && queue_.empty() && deferred_ == 0) {
    Close(closesWithExitStatus_);
  }
}

// EnlargeWindowIfDue waits until more than half of this window has been read. GetLocalWindow is
// only what the peer may still send, so that is a third of the whole window: early enough to keep a
// connection with a long delay busy.
void PacketChannel::Acknowledge() {
  if (channel_) consumed_.EnlargeWindowIfDue(channel_.Get(), channel_->GetLocalWindow());
}

void PacketChannel::OnExtendedData(uint32_t type, SSHPacket::Bytes data, SSHPacket& holder) {
  if (const auto sink = sink_) sink->OnExtendedData(type, data, holder);
  consumed_.Add(data.size());
  Acknowledge();
}

// ---- The end. ----

void PacketChannel::Close(bool sendExitStatus) {
  isClosing_ = dropsInput_ = true;
  queue_.clear();
  if (channel_) channel_->Close(/*detach=*/false, sendExitStatus);
}

void PacketChannel::OnEof() {
  hasEof_ = true;
  FinishReading();
}

void PacketChannel::OnClose(const IReportMessageParams& reason) {
  if (!reason_) reason_ = reason.GetImplementation();
  const bool isWaitingForPeer = !kept_.empty() && !isPaused_ && !IsYielding() && !isReading_;
  if (unsent_ >= kMostUnsent || (unsent_ > 0 && isWaitingForPeer)) dropsInput_ = true;
  isClosed_ = true;
  workTime_ = 0;
  queue_.clear();
  EndYield();
}

void PacketChannel::OnOpenFailure(uint32_t message, const wchar_t* description,
                                  const char* language) {
  channel_.Release();
  if (const auto sink = std::move(sink_)) sink->OnOpenFailure(message, description, language);
}

// ---- What the sink hears of directly. ----

void PacketChannel::OnOpenRequest(SSHPacket& open) {
  if (const auto sink = sink_) sink->OnOpenRequest(open);
}

void PacketChannel::OnOpenConfirmation() {
  if (const auto sink = sink_) sink->OnOpenConfirmation();
  Flush();
}

void PacketChannel::OnRequest(const char* name, bool wantReply, SSHPacket& packet) {
  if (const auto sink = sink_) sink->OnRequest(name, wantReply, packet);
}

void PacketChannel::OnRequestFailure() {
  if (const auto sink = sink_) sink->OnRequestFailure();
}

void PacketChannel::OnRequestSuccess() {
  if (const auto sink = sink_) sink->OnRequestSuccess();
}

VString PacketChannel::GetDescription() const {
  return sink_ ? sink_->GetDescription() : VString();
}

VString PacketChannel::GetPeerDescription() const {
  return sink_ ? sink_->GetPeerDescription() : VString();
}

VString PacketChannel::GetChannelType() const {
  return sink_ ? sink_->GetChannelType() : VString();
}

}  // namespace SSH2
