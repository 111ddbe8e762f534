/*
 * Carries a channel with the interface of SSH-2 over SSH-1 messages. Received data passes through
 * Deliver to the sink as far as the local window allows; the rest waits in kept_ while the pump's
 * input is held, until AdjustWindow has it delivered. Data sent is charged to the remote window,
 * which grows again as the transport sends its queue. The ways to end a channel meet in Finish,
 * which releases the sink and gives the number back, so methods that still have to call the sink
 * copy the pointer first.
 */
#include "keyassist/ssh1/connection/ChannelProcessor.h"

#include <algorithm>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "ssh/packet/ConnectionMessages.h"
#include "ssh/packet/SshMessages.h"

namespace SSH1 {

using namespace SSH2;

// An SSH-2 data message in the form of SSH-1, which differs only in its head. The channel hears
// when it has left the transport's queue.
class ChannelProcessor::DataMessage final : public VUnknown<ISSHPacket> {
 public:
  DataMessage(ChannelProcessor& channel, PacketPointer original)
      : channel_(Self::Retain(&channel)), original_(std::move(original)) {}

  // Measures the data while the head still has its nine bytes, then rewrites the head. With 100
  // bytes of data the original has 109. A session has no recipient, so four bytes go and 105
  // remain; the first of these, left over from the recipient, is overwritten with the message
  // number. A forwarded connection keeps all 109.
  size_t Prepare() override {
    payload_.resize(original_->Prepare());
    if (payload_.empty()) return 0;
    original_->CopyPayload(payload_.data());
    dataSize_ = static_cast<uint32_t>(payload_.size() - kHeadSize);
    if (channel_->IsSession()) payload_.erase(payload_.begin(), payload_.begin() + kRecipientSize);
    payload_[0] = GetMessageNumber();
    return payload_.size();
  }
  void CopyPayload(uint8_t* out) const override { std::ranges::copy(payload_, out); }
  uint8_t GetMessageNumber() const override {
    return channel_->IsSession() ? SSH_CMSG_STDIN_DATA : SSH_MSG_CHANNEL_DATA;
  }
  void Send() override {
    // Credits what Prepare measured, so Prepare must have run; before that dataSize_ is 0.
    channel_->OnDataSent(dataSize_);
    original_->Send();
  }
  void Trace(int level, const wchar_t* prefix, IDebugOutput& output) const override {
    original_->Trace(level, prefix, output);
  }

 private:
  static constexpr size_t kRecipientSize = 4, kHeadSize = 9;  // number, recipient and length

  const Self channel_;
  const PacketPointer original_;
  std::vector<uint8_t> payload_;
  uint32_t dataSize_ = 0;
};

ChannelProcessor::ChannelProcessor(ConnectionService& service)
    : service_(VUnknownPointer<ConnectionService>::Retain(&service)) {}

SSHPacketPointer ChannelProcessor::CreateMessage(Message number) const {
  const SSHPacketPointer packet = SSHPacket::Message(number);
  packet->PutUInt32(remoteChannel_);
  return packet;
}

// Never from inside the sink's own call, nor the transport's writing.
void ChannelProcessor::TellSinkLater(void (IChannelSink::*event)()) {
  // The call keeps the channel alive but reads sink_ only when it runs, so a sink released in the
  // meantime isn't called.
  GetDeferredProcedureDispatcher()->QueueCall([self = Self::Retain(this), event] {
    if (const auto sink = self->sink_) ((*sink).*event)();
  });
}

// ---- Opening. ----

SSHPacketPointer ChannelProcessor::Open(const char* type, uint32_t window, uint32_t) {
  if (state_ != State::Created || service_->IsClosed()) return {};
  localWindow_ = window;
  // A session has no open message in SSH-1. The sink has its result before this returns, and the
  // next line then returns an empty pointer, as there is nothing to send.
  if (std::string_view(type) == "session") OpenSession();
  if (std::string_view(type) != "direct-tcpip") return {};
  localChannel_ = service_->AddChannel(*this);
  state_ = State::OpenSent;
  const SSHPacketPointer open = SSHPacket::Message(SSH_MSG_PORT_OPEN);
  open->PutUInt32(localChannel_);
  return open;
}

void ChannelProcessor::OpenSession() {
  const auto sink = sink_;
  if (service_->AddSession(*this)) {
    state_ = State::Open;
    if (sink) sink->OnOpenConfirmation();
    return;
  }
  Finish();
  if (!sink) return;
  sink->OnOpenFailure(msg::OpenResourceShortage, L"SSH1 Only supports one session channel", "en");
}

bool ChannelProcessor::OnOpenAnswer(SSHPacket& packet) {
  const auto sink = sink_;
  switch (packet.GetMessageNumber()) {
    case SSH_MSG_CHANNEL_OPEN_CONFIRMATION:
      packet.GetUInt32(&remoteChannel_);
      state_ = State::Open;
      if (sink) sink->OnOpenConfirmation();
      // Close may have come while the answer was awaited. SendEof did nothing then, because the
      // channel wasn't open, so the close goes out now.
      if (isClosedHere_) SendEof();
      return true;
    case SSH_MSG_CHANNEL_OPEN_FAILURE:
      Finish();
      if (sink) sink->OnOpenFailure(msg::OpenConnectFailed, L"No server detail available", "en");
      return true;
    default:
      return false;
  }
}

void ChannelProcessor::ReadOpen(SSHPacket& open) {
  open.GetUInt32(&remoteChannel_);
  localChannel_ = service_->AddChannel(*this);
  state_ = State::OpenReceived;
}

void ChannelProcessor::OfferOpen(SSHPacket& open) {
  if (const auto sink = sink_) sink->OnOpenRequest(open);
}

void ChannelProcessor::ConfirmOpen(uint32_t window, uint32_t) {
  // Only an open that still waits for its answer can be confirmed; a second call does nothing.
  if (state_ != State::OpenReceived) return;
  localWindow_ = window;
  state_ = State::Open;
  const SSHPacketPointer answer = CreateMessage(SSH_MSG_CHANNEL_OPEN_CONFIRMATION);
  answer->PutUInt32(localChannel_);
  GetPump().SendPacket(answer);
  if (isClosedHere_) SendEof();
}

void ChannelProcessor::RejectOpen(OpenFailure, const VReportMessageParams&) {
  // Thanks to this test Close can call RejectOpen in whatever state the channel is.
  if (state_ != State::OpenReceived) return;
  GetPump().SendPacket(CreateMessage(SSH_MSG_CHANNEL_OPEN_FAILURE));
  Finish();
}

// ---- Receiving. ----

bool ChannelProcessor::OnPacket(SSHPacket& packet) {
  // Before the channel is open, only the answer to its own open message is accepted.
  if (state_ != State::Open) return state_ == State::OpenSent && OnOpenAnswer(packet);
  const auto sink = sink_;
  switch (packet.GetMessageNumber()) {
    case SSH_SMSG_SUCCESS:
      if (sink) sink->OnRequestSuccess();
      return true;
    case SSH_SMSG_FAILURE:
      if (sink) sink->OnRequestFailure();
      return true;
    case SSH_SMSG_STDOUT_DATA:
    case SSH_SMSG_STDERR_DATA:
    case SSH_MSG_CHANNEL_DATA:
      OnData(packet);
      return true;
    case SSH_CMSG_EOF:
      if (sink) sink->OnEof();
      return true;
    case SSH_SMSG_EXITSTATUS:
      OnExitStatus(packet);
      return true;
    case SSH_MSG_CHANNEL_CLOSE:
      if (hasServerEnded_) return false;
      OnServerClose();
      return true;
    case SSH_MSG_CHANNEL_CLOSE_CONFIRMATION:
      OnCloseConfirmation();
      return true;
    default:
      return false;
  }
}

void ChannelProcessor::OnData(SSHPacket& packet) {
  const bool isStderr = packet.GetMessageNumber() == SSH_SMSG_STDERR_DATA;
  SSHPacket::Bytes data;
  packet.GetStringInPlace(&data);
  bytesReceived_ += data.size();
  Deliver(data, isStderr);
  if (data.empty()) return;
  // Deliver has cut `data` down to what didn't fit. With a window of 1000, a message of 1500 bytes
  // leaves 500 here. They are copied because `data` only views the packet, and input is held so
  // that no second message has to be kept.
  kept_.assign(data.begin(), data.end());
  isKeptStderr_ = isStderr;
  GetPump().HoldInput();
}

// Takes from `data` what the sink has room for. A sink that has closed the channel gets all of it:
// it no longer enlarges its window, and must not stop the connection.
void ChannelProcessor::Deliver(SSHPacket::Bytes& data, bool isStderr) {
  while (!data.empty() && (!sink_ || isClosedHere_ || localWindow_ > 0)) {
    // Read afresh on each turn: during its call the sink may enlarge the window, close the channel
    // or be replaced. For the same reason `data` and the window are brought up to date before the
    // call.
    const auto sink = sink_;
    const bool isLimited = sink && !isClosedHere_;
    const SSHPacket::Bytes piece =
        isLimited ? data.first(std::min<size_t>(data.size(), localWindow_)) : data;
    data = data.subspan(piece.size());
    if (isLimited) localWindow_ -= static_cast<uint32_t>(piece.size());
    if (!sink) return;
    SSHPacket holder = SSHPacket::View(piece);
    if (isStderr) {
      sink->OnExtendedData(kExtendedDataStderr, piece, holder);
    } else {
      sink->OnChannelReceive(piece, holder);
    }
  }
}

void ChannelProcessor::AdjustWindow(uint32_t bytes) {
  // Stops at the largest value instead of wrapping: a window of 4294967000 enlarged by 1000 grows
  // by 295 only.
  localWindow_ += std::min(bytes, UINT32_MAX - localWindow_);
  if (kept_.empty()) return;
  // Queued, so that a sink that enlarges its window isn't called from inside that call. Several
  // queued calls do no harm, as DeliverKept returns when nothing is kept.
  GetDeferredProcedureDispatcher()->QueueCall([self = Self::Retain(this)] { self->DeliverKept(); });
}

void ChannelProcessor::DeliverKept() {
  if (kept_.empty()) return;
  // Emptied before the sink is called. If the sink ends the channel in that call, DropKept finds
  // nothing, and the hold is released once, at the end of this method.
  const std::vector<uint8_t> kept = std::exchange(kept_, {});
  SSHPacket::Bytes rest = kept;
  Deliver(rest, isKeptStderr_);
  kept_.assign(rest.begin(), rest.end());
  if (kept_.empty()) GetPump().ReleaseInput();
}

void ChannelProcessor::DropKept() {
  if (!std::exchange(kept_, {}).empty()) GetPump().ReleaseInput();
}

// ---- Sending. ----

uint32_t ChannelProcessor::SendData(SSHPacket::Bytes data) {
  // Sends until the window is used up and returns how much was taken. With a window of 16384 and
  // at most 10000 bytes a message, 20000 bytes go out as 10000 and 6384; if no credit arrives
  // meanwhile, the next turn gets no packet and 16384 is returned.
  uint32_t sent = 0;
  for (;;) {
    auto length = static_cast<uint32_t>(std::min<size_t>(data.size() - sent, remoteWindow_));
    const SSHPacketPointer packet = CreateDataPacket(&length, 0);
    if (!packet) return sent;
    packet->PutString(data.subspan(sent, length));
    sent += length;
    SendPacket(packet);
  }
}

// The packet needs no HideChannelData: the traces of SSH-1 never show data.
SSHPacketPointer ChannelProcessor::CreateDataPacket(uint32_t* length, uint32_t) {
  *length = std::min({*length, remoteWindow_, GetRemoteMaxData()});
  if (*length == 0 || !IsOpen()) return {};
  // The window is charged when the packet is made. A caller that doesn't send the packet loses
  // that share, since credit comes only from DataMessage::Send.
  ConsumeRemoteWindow(*length);
  const SSHPacketPointer packet = SSHPacket::Message(SSH2::SSH_MSG_CHANNEL_DATA);
  packet->PutUInt32(remoteChannel_);
  return packet;
}

void ChannelProcessor::ConsumeRemoteWindow(uint32_t bytes) {
  bytesSent_ += bytes;
  remoteWindow_ -= std::min(bytes, remoteWindow_);
}

void ChannelProcessor::SendPacket(const PacketPointer& packet) {
  switch (packet->GetMessageNumber()) {
    case SSH2::SSH_MSG_CHANNEL_DATA:
      return GetPump().SendPacket(MakeObject<DataMessage>(*this, packet).Get());
    case SSH2::SSH_MSG_CHANNEL_REQUEST:
      return TellSinkLater(&IChannelSink::OnRequestFailure);
    default:
      return GetPump().SendPacket(packet.Get());
  }
}

void ChannelProcessor::OnDataSent(uint32_t bytes) {
  constexpr uint32_t kCreditStep = 4096;
  // Credit is given in steps, to spare the sink a call for each message. With messages of 2000
  // bytes, 2000 and 4000 wait; the third makes 6000, which is added to the window in one go.
  uncredited_ += bytes;
  if (uncredited_ <= kCreditStep) return;
  remoteWindow_ += std::exchange(uncredited_, 0);
  TellSinkLater(&IChannelSink::OnWindowAdjust);
}

// ---- Ending. ----

void ChannelProcessor::SendEof() {
  // IsOpen turns false once the end is sent, so a second call sends nothing.
  if (!IsOpen()) return;
  isEndSent_ = true;
  GetPump().SendPacket(IsSession() ? SSHPacket::Message(SSH_CMSG_EOF)
                                   : CreateMessage(SSH_MSG_CHANNEL_CLOSE));
}

void ChannelProcessor::Close(bool detach, bool) {
  // Ending the channel removes it from the service's map, which may hold the last other reference.
  const Self self = Self::Retain(this);
  isClosedHere_ = true;
  SendEof();
  if (state_ == State::Open && IsSession()) return EndWith(VReportMessageParams());
  AdjustWindow(0);  // a closed channel's sink also gets what its window kept back
  if (!detach) return;
  sink_.Release();
  RejectOpen(OpenFailure::ConnectFailed, VReportMessageParams());  // nobody is left to answer
}

void ChannelProcessor::OnServerClose() {
  hasServerEnded_ = true;
  GetPump().SendPacket(CreateMessage(SSH_MSG_CHANNEL_CLOSE_CONFIRMATION));
  if (const auto sink = sink_; sink && !isClosedHere_) sink->OnEof();
  // Moved out of sink_, so that no later Finish or Abort tells the sink of the close again. It is
  // read anew because OnEof may have changed it.
  if (const auto sink = std::move(sink_)) sink->OnClose(VReportMessageParams());
  SendEof();  // unless the sink did
  if (isEndConfirmed_) Finish();
}

// If this side has sent no close, the confirmation means that the server can take no more data.
void ChannelProcessor::OnCloseConfirmation() {
  isEndConfirmed_ = true;
  SendEof();
  // A forwarded connection ends when the server has both sent its close and confirmed ours.
  // Whichever comes second calls Finish; until then the number stays taken.
  if (hasServerEnded_) Finish();
}

// With SSH-1 the connection ends when its session does.
void ChannelProcessor::OnExitStatus(SSHPacket& packet) {
  if (const auto sink = sink_) sink->OnRequest("exit-status", /*wantReply=*/false, packet);
  // The sink gets the status before OnClose, and the confirmation is queued before the pump is
  // told to close.
  GetPump().SendPacket(SSHPacket::Message(SSH_CMSG_EXIT_CONFIRMATION));
  EndWith(VReportMessageParams());
  GetPump().CloseQuietly();
}

void ChannelProcessor::Abort(const IReportMessageParams& reason) {
  // A sink still waiting for its open hears of a failed open, others of a close. If Close was
  // called here, the end was wanted and no reason is given.
  if (state_ != State::OpenSent) {
    return EndWith(isClosedHere_ ? VReportMessageParams() : reason.GetImplementation());
  }
  const auto sink = sink_;
  Finish();
  if (sink) sink->OnOpenFailure(msg::OpenConnectFailed, reason.GetText(), "en");
}

void ChannelProcessor::EndWith(const IReportMessageParams& reason) {
  const auto sink = sink_;
  Finish();
  if (sink) sink->OnClose(reason);
}

// The server will send nothing more for this channel, so its number may be used again.
void ChannelProcessor::Finish() {
  const Self self = Self::Retain(this);
  const State last = std::exchange(state_, State::Finished);
  const auto sink = std::move(sink_);
  DropKept();
  // In Created the channel has no entry in the map. A refused second session still has
  // localChannel_ 0, and removing that number would take away the entry of the running session.
  if (last != State::Created && last != State::Finished) service_->RemoveChannel(localChannel_);
}

}  // namespace SSH1
