/*
 * Runs one SSH channel as a state machine, from the open to the exchange of closes. Incoming
 * messages are checked against the state, update the windows and go on to the sink; outgoing ones
 * are built here and leave through the connection's packet pump. The state decides what may be
 * sent, so it changes before the messages that depend on it and before the sink is called. Sinks
 * may call back or detach at any moment, which is why methods work on a local copy of the pointer.
 * Finish is the single end of each path: it drops the sink and gives the channel number back.
 */
#include "ssh/connection/ChannelProcessor.h"

#include <algorithm>
#include <cassert>

#include "ssh/packet/ConnectionMessages.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

// What a data message may hold besides its data, generously.
static constexpr uint32_t kDataOverhead = 50;
// Limits for the packet size that a peer announces. A large message is built in memory as a whole,
// and many small ones take far more memory than their data.
static constexpr uint32_t kLargestPacket = 256 * 1024, kLeastData = 256;

ChannelPointer CreateChannelProcessor(IPacketPump& pump) {
  const auto service = pump.GetService();
  // Without a connection service the caller still gets an object, but one whose Open returns an
  // empty packet.
  if (auto* channels = dynamic_cast<ChannelService*>(service.Get())) {
    return channels->CreateChannel();
  }
  return MakeObject<ChannelProcessor>(nullptr);
}

ChannelProcessor::ChannelProcessor(ConnectionService* service)
    : service_(VUnknownPointer<ConnectionService>::Retain(service)) {}

uint32_t ChannelProcessor::Side::GetMaxData() const {
  // Stops at 0 instead of wrapping: a packet size of 32768 leaves 32718 bytes for data, and one of
  // 30 leaves none.
  return maxPacket - std::min(maxPacket, kDataOverhead);
}

IPacketPump* ChannelProcessor::GetPump() const {
  // Null both before there is a connection and after Finish has let go of it. Sending and tracing
  // go through here, so they then do nothing.
  return service_ && !service_->IsClosed() ? &service_->GetPacketPump() : nullptr;
}

SSHPacketPointer ChannelProcessor::CreateMessage(uint8_t number) const {
  const SSHPacketPointer packet = SSHPacket::Message(number);
  // The peer's own number for the channel comes first, so this can be used only after
  // ReadRemoteSide.
  packet->PutUInt32(remote_.channel);
  return packet;
}

void ChannelProcessor::SendPacket(const PacketPointer& packet) {
  if (IPacketPump* pump = GetPump()) pump->SendInTurn(packet.Get(), turn_);
}

// ---- Opening. ----

bool ChannelProcessor::IsUnanswered() const {
  return state_ == State::OpenReceived || state_ == State::CloseWhileAnswering;
}

void ChannelProcessor::ReadRemoteSide(SSHPacket& packet) {
  // The order is that of the fields in both the open and its confirmation. service_ must still be
  // set here.
  packet.GetUInt32(&remote_.channel);
  packet.GetUInt32(&remote_.window);
  packet.GetUInt32(&remote_.maxPacket);
  remote_.maxPacket =
      service_->GetPacketPump().ClampMaxPacketSize(std::min(remote_.maxPacket, kLargestPacket));
}

void ChannelProcessor::SetLocalSide(uint32_t window, uint32_t maxPacket) {
  local_.window = window;
  local_.maxPacket = maxPacket;
}

SSHPacketPointer ChannelProcessor::Open(const char* type, uint32_t window, uint32_t maxPacket) {
  // A channel can be opened once. The packet is returned unsent, so that the caller can add the
  // fields of its channel type and then send it.
  if (!GetPump() || state_ != State::Created) return {};
  local_.channel = service_->AddChannel(*this, /*isFromPeer=*/false);
  SetLocalSide(window, maxPacket);
  state_ = State::OpenSent;
  const SSHPacketPointer packet = SSHPacket::Message(SSH_MSG_CHANNEL_OPEN);
  packet->PutString(type);
  packet->PutUInt32(local_.channel);
  packet->PutUInt32(local_.window);
  packet->PutUInt32(maxPacket);
  return packet;
}

void ChannelProcessor::ReadOpen(SSHPacket& open) {
  // Only takes down what the peer announced and registers the channel. The answer is left to
  // OfferOpen and the sink, and the type's own fields stay unread in the packet.
  ReadRemoteSide(open);
  local_.channel = service_->AddChannel(*this, /*isFromPeer=*/true);
  state_ = State::OpenReceived;
  Trace(kLevelDetails, L"RECV[remote=%1!u!]: SSH_MSG_CHANNEL_OPEN", remote_.channel);
}

void ChannelProcessor::OfferOpen(SSHPacket& open) {
  // A packet size of 305 leaves 255 bytes for data and is refused; 306 leaves 256 and will do.
  if (remote_.GetMaxData() < kLeastData) {
    return RejectOpenAndTellSink(OpenFailure::ConnectFailed,
                                 VReportMessageParams(msg::OpenConnectFailed));
  }
  const auto sink = sink_;
  // The open may have been answered or aborted since it was read, and then the sink must not see
  // it.
  if (sink && IsUnanswered()) sink->OnOpenRequest(open);
}

void ChannelProcessor::ConfirmOpen(uint32_t window, uint32_t maxPacket) {
  if (!IsUnanswered()) return;
  // Read before the state is overwritten. A channel can be closed only once it exists for the
  // peer, so a pending close still sends the confirmation first and the close right after it.
  const bool closes = state_ == State::CloseWhileAnswering;
  if (const IPacketPump* pump = GetPump()) maxPacket = pump->ClampMaxPacketSize(maxPacket);
  SetLocalSide(window, maxPacket);
  state_ = State::Open;
  const SSHPacketPointer packet = CreateMessage(SSH_MSG_CHANNEL_OPEN_CONFIRMATION);
  packet->PutUInt32(local_.channel);
  packet->PutUInt32(local_.window);
  packet->PutUInt32(maxPacket);
  SendPacket(packet);
  Trace(kLevelDetails, L"SEND[%1!u!]: Send_channel_open_success()", local_.channel);
  if (closes) SendClose(/*sendExitStatus=*/false);
}

void ChannelProcessor::RejectOpen(OpenFailure reason, const VReportMessageParams& text) {
  if (!IsUnanswered()) return;
  const SSHPacketPointer packet = CreateMessage(SSH_MSG_CHANNEL_OPEN_FAILURE);
  packet->PutUInt32(static_cast<uint32_t>(reason));
  const IPacketPump* pump = GetPump();
  if (pump && pump->SendsErrorTextInOpenFailure()) {
    packet->PutUTF8String(text.GetTextTrimmed());
    packet->PutString("en");
  }
  // Must come before Finish, which gives up the connection that the packet is sent through.
  SendPacket(packet);
  Trace(kLevelDetails, L"SEND[remote=%1!u!]: Send_channel_open_failure()", remote_.channel);
  Finish();
}

static uint32_t GetFailureMessage(OpenFailure reason) {
  switch (reason) {
    case OpenFailure::AdministrativelyProhibited:
      return msg::OpenProhibited;
    case OpenFailure::UnknownChannelType:
      return msg::OpenTypeUnknown;
    case OpenFailure::ResourceShortage:
      return msg::OpenResourceShortage;
    default:
      return msg::OpenConnectFailed;
  }
}

void ChannelProcessor::RejectOpenAndTellSink(OpenFailure reason, const VReportMessageParams& text) {
  if (!IsUnanswered()) return;
  // RejectOpen ends in Finish, which empties sink_, so the sink is kept here to be told
  // afterwards.
  const auto sink = sink_;
  RejectOpen(reason, text);
  if (!sink) return;
  VReportMessageParams refusal(msg::OpenRefused);
  refusal.AddInsert(text.GetTextTrimmed());
  sink->OnOpenFailure(GetFailureMessage(reason), refusal.GetTextTrimmed(), "en");
}

// ---- Receiving. ----

bool MayComeAfterClose(uint8_t messageNumber) {
  // These carry no data and ask for nothing, so nothing is lost when they are dropped.
  return messageNumber == SSH_MSG_CHANNEL_WINDOW_ADJUST ||
         messageNumber == SSH_MSG_CHANNEL_SUCCESS || messageNumber == SSH_MSG_CHANNEL_FAILURE;
}

bool ChannelProcessor::OnPacket(SSHPacket& packet) {
  const uint8_t number = packet.GetMessageNumber();
  // The range is 91 to 100. The open itself, 90, isn't handled here, and false tells the caller
  // that the message wasn't taken.
  if (number < SSH_MSG_CHANNEL_OPEN_CONFIRMATION || number > SSH_MSG_CHANNEL_FAILURE) return false;
  const bool isAnswer =
      number == SSH_MSG_CHANNEL_OPEN_CONFIRMATION || number == SSH_MSG_CHANNEL_OPEN_FAILURE;
  // After our own close the peer may go on sending until it has seen it, so CloseSent still takes
  // messages. After the peer's close nothing more is due.
  const bool isExpected = isAnswer ? state_ == State::OpenSent || state_ == State::CloseWhileOpening
                                   : state_ == State::Open || state_ == State::CloseSent;
  if (!isExpected) {
    // A message for an earlier channel of this number may arrive late, and is ignored. So is a
    // request that the peer sends before it has answered the open: without the peer's channel
    // number it can't be refused.
    const bool isEarly = number == SSH_MSG_CHANNEL_REQUEST && state_ == State::OpenSent;
    IPacketPump* const pump = isEarly || MayComeAfterClose(number) ? nullptr : GetPump();
    if (pump) pump->OnInvalidPacket(packet);
    // Ignored and invalid messages count as handled too.
    return true;
  }

  const auto sink = sink_;
  switch (number) {
    case SSH_MSG_CHANNEL_OPEN_CONFIRMATION:
      OnOpenConfirmation(packet);
      break;
    case SSH_MSG_CHANNEL_OPEN_FAILURE:
      OnOpenFailure(packet);
      break;
    case SSH_MSG_CHANNEL_WINDOW_ADJUST:
      OnWindowAdjust(packet);
      break;
    case SSH_MSG_CHANNEL_DATA:
    case SSH_MSG_CHANNEL_EXTENDED_DATA:
      OnData(packet);
      break;
    case SSH_MSG_CHANNEL_EOF:
      OnEof();
      break;
    case SSH_MSG_CHANNEL_CLOSE:
      OnClose();
      break;
    case SSH_MSG_CHANNEL_REQUEST:
      OnRequest(packet);
      break;
    case SSH_MSG_CHANNEL_SUCCESS:
      if (sink) sink->OnRequestSuccess();
      break;
    case SSH_MSG_CHANNEL_FAILURE:
      if (sink) sink->OnRequestFailure();
      break;
  }
  return true;
}

void ChannelProcessor::OnOpenConfirmation(SSHPacket& packet) {
  ReadRemoteSide(packet);
  // Close was called while the open was under way. It had to wait for this message, which brings
  // the peer's channel number.
  const bool closes = state_ == State::CloseWhileOpening;
  state_ = State::Open;
  Trace(kLevelDetails, L"RECV[%1!u!]: SSH_MSG_CHANNEL_OPEN", local_.channel);
  const auto sink = sink_;
  if (remote_.GetMaxData() < kLeastData) {
    // The peer regards the channel as open, so it must be closed properly. The sink is detached
    // first and hears of a failed open instead of a close.
    Close(/*detach=*/true, /*sendExitStatus=*/false);
    if (!sink) return;
    const VReportMessageParams text(msg::OpenConnectFailed);
    return sink->OnOpenFailure(msg::OpenConnectFailed, text.GetText(), "en");
  }
  // The sink learns of the confirmation even when a close is pending, and the close follows at
  // once.
  if (sink) sink->OnOpenConfirmation();
  if (sink && !closes) return;
  Trace(kLevelDetails,
        sink ? L"RECV[%1!u!]: Processing pending close"
             : L"RECV[%1!u!]: Discarding SSH_MSG_CHANNEL_OPEN, no sink",
        local_.channel);
  SendClose(/*sendExitStatus=*/false);
}

void ChannelProcessor::OnOpenFailure(SSHPacket& packet) {
  uint32_t reason;
  packet.GetUInt32(&reason);
  // These stand in when the peer gives only a reason.
  VUnicodeString description(L"No server detail available");
  VString language("en");
  {
    const SSHPacketNoThrowScope noThrow(packet);  // not every peer sends these
    packet.GetUTF8String(description, /*sanitize=*/true);
    packet.GetString(language);
  }
  const auto sink = sink_;
  // Comes before the call, so that the sink finds the channel already finished.
  Finish();
  if (!sink) return;
  sink->OnOpenFailure(GetFailureMessage(static_cast<OpenFailure>(reason)), description.c_str(),
                      language.c_str());
}

void ChannelProcessor::OnWindowAdjust(SSHPacket& packet) {
  uint32_t bytes;
  packet.GetUInt32(&bytes);
  // Stops at the largest 32-bit value. A wrapped sum would turn a huge window into a tiny one and
  // stall the sending.
  remote_.window += std::min(bytes, UINT32_MAX - remote_.window);
  if (const auto sink = sink_) sink->OnWindowAdjust();
}

void ChannelProcessor::OnData(SSHPacket& packet) {
  const bool isExtended = packet.GetMessageNumber() == SSH_MSG_CHANNEL_EXTENDED_DATA;
  uint32_t type = 0;
  SSHPacket::Bytes data;
  if (isExtended) packet.GetUInt32(&type);
  packet.GetStringInPlace(&data);
  // The window is charged even if no sink is left to take the data.
  data = TakeFromLocalWindow(data);
  const auto sink = sink_;
  if (!sink) return;
  if (isExtended) {
    sink->OnExtendedData(type, data, packet);
  } else {
    sink->OnChannelReceive(data, packet);
  }
}

// Returns the part of `data` that the window allows. The rest is dropped.
SSHPacket::Bytes ChannelProcessor::TakeFromLocalWindow(SSHPacket::Bytes data) {
  // With a window of 100, a message of 130 bytes loses its last 30: the first 100 go on, the
  // window falls to 0, and bytesReceived_ grows by 100 only.
  const size_t dropped = data.size() - std::min<size_t>(data.size(), local_.window);
  data = data.first(data.size() - dropped);
  local_.window -= static_cast<uint32_t>(data.size());
  bytesReceived_ += data.size();
  if (dropped == 0) return data;

  Trace(kLevelEvents,
        L"RECV[%1!u!]: Data overflowed channel window: dropped %2!u! bytes of channel data",
        local_.channel, dropped);
  VReportMessageParams warning(msg::ChannelOverflow);
  for (const size_t number : {dropped, size_t{local_.channel}, size_t{remote_.channel}}) {
    warning.AddFormattedInsert(L"%1!d!", number);
  }
  const IPacketPump* pump = GetPump();
  // The warning goes to the sink of the whole session, not to that of the channel.
  if (ITransportSink* session = pump ? pump->GetSink() : nullptr) {
    session->OnReportMessage(warning, kLevelAlways, kTraceError);
  }
  return data;
}

void ChannelProcessor::OnEof() {
  Trace(kLevelDetails, L"RECV[%1!u!]: SSH_MSG_CHANNEL_EOF", local_.channel);
  if (const auto sink = sink_) sink->OnEof();
}

void ChannelProcessor::OnClose() {
  // From Open, the peer closed first and our close is still owed. Otherwise ours was sent before,
  // and this completes the exchange.
  state_ = state_ == State::Open ? State::PeerClosed : State::Closed;
  Trace(kLevelDetails, L"RECV[%1!d!]: channel close.", local_.channel);
  const auto sink = sink_;
  // A sink can delay our close only when the peer closed first. It then stays attached, and the
  // channel keeps its number until Close or Abort is called.
  isCloseDelayed_ = state_ == State::PeerClosed && sink && sink->DelaysClose();
  if (!isCloseDelayed_) sink_.Release();
  if (sink) sink->OnClose(VReportMessageParams());
  if (isCloseDelayed_) return;
  SendClose(/*sendExitStatus=*/false);  // unless the sink did
  Finish();
}

void ChannelProcessor::OnRequest(SSHPacket& packet) {
  VString name;
  bool wantReply;
  packet.GetString(name);
  packet.GetBoolean(&wantReply);
  // Counted before the sink is called, as it may reply from within OnRequest.
  if (wantReply) ++unansweredRequests_;
  if (const auto sink = sink_) {
    sink->OnRequest(name.c_str(), wantReply, packet);
  } else {
    // With no sink the request is refused, so that the peer doesn't wait for a reply in vain.
    SendFailure(wantReply);
  }
}

// ---- Sending. ----

uint32_t ChannelProcessor::SendData(SSHPacket::Bytes data) {
  return Send(0, data);
}

uint32_t ChannelProcessor::SendExtendedData(uint32_t type, SSHPacket::Bytes data) {
  return Send(type, data);
}

uint32_t ChannelProcessor::Send(uint32_t type, SSHPacket::Bytes data) {
  uint32_t sent = 0;
  // With 250 bytes to send and a window of 100, the first round sends 100 and empties the window.
  // The second gets no packet, and 100 is returned; the caller keeps the rest until
  // OnWindowAdjust.
  while (!data.empty()) {
    auto length = static_cast<uint32_t>(std::min<size_t>(data.size(), UINT32_MAX));
    const SSHPacketPointer packet = CreateDataPacket(&length, type);
    if (!packet) break;
    packet->PutString(data.first(length));
    data = data.subspan(length);
    sent += length;
    SendPacket(packet);
  }
  return sent;
}

SSHPacketPointer ChannelProcessor::CreateDataPacket(uint32_t* length, uint32_t type) {
  *length = std::min({*length, remote_.window, remote_.GetMaxData()});
  // The peer's close ends sending as well, since only Open will do.
  if (*length == 0 || state_ != State::Open || isEofSent_) return {};
  // The window is charged now, not when the packet is sent. The caller must put in exactly
  // `length` bytes and send it, for an abandoned packet isn't credited back.
  ConsumeRemoteWindow(*length);
  const auto packet = MakeObject<SSHPacket>(*length + kDataOverhead);
  packet->PutByte(type == 0 ? SSH_MSG_CHANNEL_DATA : SSH_MSG_CHANNEL_EXTENDED_DATA);
  packet->PutUInt32(remote_.channel);
  if (type != 0) packet->PutUInt32(type);
  packet->HideChannelData();
  return packet;
}

void ChannelProcessor::ConsumeRemoteWindow(uint32_t bytes) {
  remote_.window -= std::min(bytes, remote_.window);
  bytesSent_ += bytes;
  // Grows with the data alone, so requests, replies and window messages don't move the channel's
  // turn.
  turn_ += bytes;
}

void ChannelProcessor::SendEof() {
  // Still allowed after the peer's close, as long as ours hasn't gone out. Afterwards
  // CreateDataPacket hands out nothing more.
  if (isEofSent_ || (state_ != State::Open && state_ != State::PeerClosed)) return;
  isEofSent_ = true;
  Trace(kLevelEvents, L"SEND[%1!u!]: SSH_MSG_CHANNEL_EOF", local_.channel);
  SendPacket(CreateMessage(SSH_MSG_CHANNEL_EOF));
}

void ChannelProcessor::SendSuccess(bool wantReply) {
  SendReply(SSH_MSG_CHANNEL_SUCCESS, wantReply);
}

void ChannelProcessor::SendFailure(bool wantReply) {
  SendReply(SSH_MSG_CHANNEL_FAILURE, wantReply);
}

void ChannelProcessor::SendReply(uint8_t number, bool wantReply) {
  // Once either side has closed, a reply is dropped and the count stays as it was.
  if (!wantReply || state_ != State::Open) return;
  // The peer takes replies in the order of its requests: a second one would answer the next.
  assert(unansweredRequests_ > 0);
  --unansweredRequests_;
  SendPacket(CreateMessage(number));
}

void ChannelProcessor::AdjustWindow(uint32_t bytes) {
  if (state_ != State::Open) return;
  // The sum must fit in 32 bits, and the peer must be told the same number that is added here. At
  // 4294967290 a request for 10 more adds and announces 5.
  bytes = std::min(bytes, UINT32_MAX - local_.window);
  if (bytes == 0) return;
  local_.window += bytes;
  const SSHPacketPointer packet = CreateMessage(SSH_MSG_CHANNEL_WINDOW_ADJUST);
  packet->PutUInt32(bytes);
  SendPacket(packet);
}

// ---- Ending. ----

void ChannelProcessor::Close(bool detach, bool sendExitStatus) {
  // With the sink gone nobody could answer the peer's open later, so it is refused at once.
  // Without `detach` the close waits for ConfirmOpen.
  if (detach && IsUnanswered()) {
    return RejectOpen(OpenFailure::ConnectFailed, VReportMessageParams(msg::OpenConnectFailed));
  }
  if (state_ == State::OpenSent) {
    state_ = State::CloseWhileOpening;
  } else if (state_ == State::OpenReceived) {
    state_ = State::CloseWhileAnswering;
  } else {
    SendClose(sendExitStatus);
  }
  // Released before Finish, so a sink that detaches gets no OnChannelGone.
  if (detach) sink_.Release();
  // The peer closed long ago and was waiting for the close just sent, so nothing is left to wait
  // for. In the other cases the channel lives on until the peer's close arrives.
  if (isCloseDelayed_) Finish();
}

void ChannelProcessor::SendClose(bool sendExitStatus) {
  // Lets the close out only once, whoever calls: the sink, a pending close or OnClose.
  if (state_ != State::Open && state_ != State::PeerClosed) return;
  state_ = state_ == State::Open ? State::CloseSent : State::Closed;
  // Nothing may follow the close, so the status goes first. It reports 0 and wants no reply.
  if (sendExitStatus) {
    const SSHPacketPointer status = CreateMessage(SSH_MSG_CHANNEL_REQUEST);
    status->PutString("exit-status");
    status->PutBoolean(false);
    status->PutUInt32(0);
    SendPacket(status);
  }
  Trace(kLevelDetails, L"SEND[%1!d!]: channel close", local_.channel);
  SendPacket(CreateMessage(SSH_MSG_CHANNEL_CLOSE));
}

// The peer will send nothing more for this channel, so its number may be used again.
void ChannelProcessor::Finish() {
  // State and sink are settled before OnChannelGone. If the sink calls Close from there, the
  // nested Finish removes the channel, and the outer one then finds service_ empty and doesn't
  // remove it twice.
  state_ = State::Finished;
  const auto sink = std::move(sink_);
  if (sink && isCloseDelayed_) sink->OnChannelGone();
  if (const auto service = std::move(service_)) service->RemoveChannel(local_.channel);
}

void ChannelProcessor::Abort(const IReportMessageParams& reason) {
  if (state_ == State::Finished) return;
  // The sink has had its OnClose already, so it gets only the OnChannelGone from Finish.
  if (isCloseDelayed_) return Finish();
  // Finish overwrites the state and takes the sink, yet both are needed to choose the last call.
  const State last = state_;
  const auto sink = std::move(sink_);
  Finish();
  if (!sink) return;
  if (last == State::OpenSent) {
    sink->OnOpenFailure(msg::OpenConnectFailed, reason.GetText(), "en");
  } else if (last == State::CloseSent || last == State::PeerClosed) {
    // A close was already under way, so the end of the connection isn't reported as an error.
    sink->OnClose(VReportMessageParams());
  } else {
    sink->OnClose(reason);
  }
}

}  // namespace SSH2
