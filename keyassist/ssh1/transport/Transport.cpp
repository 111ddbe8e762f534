/*
 * Drives the connection's states, its socket reads and writes, and its end. Received bytes pass
 * through ContinueReceiving, first as lines and then as packets for Dispatch; sent packets wait in
 * queue_ until WriteQueued encodes them in batches. Both loops guard themselves with a flag,
 * because handlers can call back into them. Endings let queued output go first where they can, and
 * meet in CloseTransport, which tells the service and then the sink.
 */
#include "keyassist/ssh1/transport/Transport.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "keyassist/ssh1/transport/Identification.h"
#include "keyassist/ssh1/transport/Ssh1Reports.h"
#include "ssh/packet/PacketTrace.h"
#include "ssh/packet/RemoteIdentification.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/transport/LibrarySettings.h"

namespace SSH1 {

using namespace SSH2;

// A connection advances one state at a time, and may fall to any later step of its end.
bool Transport::ChangeState(State state) {
  // Indexed by the value of State, so the order must be the same.
  static constexpr const wchar_t* kNames[] = {
      L"STATE_NOT_CONNECTED",      L"STATE_CLOSED",
      L"STATE_SEND_DISCONNECT",    L"STATE_CLOSING",
      L"STATE_TRANSPORT_STOPPING", L"STATE_EXPECT_IDENTIFIER",
      L"STATE_EXPECT_SERVER_KEY",  L"STATE_CONNECTION"};
  const int from = static_cast<int>(state_), to = static_cast<int>(state);
  // Going forward takes single steps: ExpectIdentifier to ExpectServerKey is allowed,
  // ExpectIdentifier to Connection is not. Towards the end steps can be skipped, as from
  // Connection to SendDisconnect, but there is no way back.
  const bool isAllowed =
      state_ == State::NotConnected ? state == State::ExpectIdentifier || state == State::Closed
      : state >= State::ExpectIdentifier ? state_ >= State::ExpectIdentifier && to == from + 1
                                         : state < state_;
  Trace(kLevelEvents,
        isAllowed ? L"Changing state from %1 to %2"
                  : L"Discarding invalid state change from %1 to %2.",
        kNames[from], kNames[to]);
  if (!isAllowed) return false;
  state_ = state;
  if (const auto sink = sink_) {
    if (state == State::ExpectIdentifier) sink->OnStateChange(TransportPhase::KeyExchangeExpected);
    if (state == State::ExpectServerKey) sink->OnStateChange(TransportPhase::KeyExchange);
    if (state == State::Connection) sink->OnStateChange(TransportPhase::Connection);
  }
  // The sink may have closed the transport in its callback, so callers go on only if the new state
  // still stands.
  return state_ == state;
}

// ---- Starting. ----

void Transport::Start(ISocket* socket, ITransportSink* sink, ITransportConfig* config) {
  Attach(socket, sink, config);
  config->GetRemoteAddress(&host_.name, &host_.port);
  Trace(kLevelEvents, L"%1",
        GetLibraryVersionMessage(GetDebugLevel() > kLevelDetails).GetTextTrimmed());
  sink->OnStateChange(TransportPhase::KeyExchangeExpected);
  socket->ConnectByName(nullptr, host_.name.c_str(), host_.port, this);
}

void Transport::OnConnect(void*, SocketStatus status) {
  // Keeps the object alive to the end of the call, as closing lets go of the sink and service and
  // may drop other references.
  const Self self = Self::Retain(this);
  if (status != 0) return CloseTransport(status);
  if (!ChangeState(State::ExpectIdentifier)) return;
  const int on = 1;
  socket_->SetOption(TCP_NODELAY, &on, sizeof on, IPPROTO_TCP);
  connectTime_ = VGetMonotonicTime();
  Trace(kLevelEvents, L"Using protocol SSH1");
  ContinueReceiving();
}

// ---- Receiving. ----

// A read is only made when all whole packets are dealt with, so the end never overtakes one.
void Transport::OnRead(void*, SocketStatus status, IBuffer* buffer) {
  if (state_ == State::Closed) return;
  const Self self = Self::Retain(this);
  const size_t size = buffer->GetDataLength();
  if (size == 0) {
    if (status == 0) Trace(kLevelEvents, L"RECV: TCP/IP close");
    return CloseTransport(IsGone(status) ? 0 : status);
  }
  bytesReceived_ += size;
  received_->Add(size);
  // The read is over; ContinueReceiving would return at once if the flag were still set.
  isReceiving_ = false;
  ContinueReceiving();
}

// If the server doesn't read what is sent to it, nothing more is read from it.
bool Transport::MayRead() const {
  constexpr size_t kMostQueued = 65536;
  return state_ >= State::Closing && inputHolds_ == 0 && queue_.size() < kMostQueued;
}

void Transport::ContinueReceiving() {
  // A handler that gets here from within the loop returns at once, and the outer loop takes up
  // what has changed.
  if (std::exchange(isReceiving_, true)) return;
  // After a framing error nothing more is parsed. In Closing, reads still go on so that the
  // server's close is noticed, but their bytes are dropped below.
  bool needsMore = isUnreadable_;
  while (!needsMore && MayRead()) {
    needsMore = !(remoteLine_.IsEmpty() ? ReadIdentificationLine() : ReadPacket());
  }
  if (isUnreadable_) received_->Consume(received_->GetUnread().size());
  // When reading is not allowed, the flag stays false, so that ReleaseInput or OnWrite can start
  // it again.
  isReceiving_ = MayRead();
  if (isReceiving_) socket_->Read(nullptr, received_->GetRoom(reader_.GetPacketSize()).Get());
}

void Transport::ReleaseInput() {
  if (--inputHolds_ > 0 || state_ == State::Closed) return;
  // Queued rather than called, so that no packet is dispatched inside the caller that releases its
  // hold.
  GetDeferredProcedureDispatcher()->QueueCall(
      [self = Self::Retain(this)] { self->ContinueReceiving(); });
}

// False until a whole line has come.
bool Transport::ReadIdentificationLine() {
  constexpr size_t kLongestLine = 255;
  for (const uint8_t byte : received_->GetUnread()) {
    // Consumed byte by byte, so that what follows the line feed is left for the next line or the
    // first packet.
    received_->Consume(1);
    if (byte == '\r') continue;
    if (byte != '\n') {
      partialLine_ += static_cast<char>(byte);
      // The 256th character without a line feed fails; carriage returns don't count.
      if (partialLine_.size() <= kLongestLine) continue;
      Fail(VReportMessageParams(msg::IdentificationInvalid).With(MakePrintable(partialLine_)));
      return false;
    }
    const VString line = MakePrintable(std::exchange(partialLine_, {}));
    if (std::string_view(line).starts_with("SSH-")) {
      // Once this is set, ContinueReceiving reads packets instead of lines.
      remoteLine_ = line;
      OnIdentification();
    } else {
      Trace(kLevelEvents, L"PRE-IDENT: %1!hs!", line);
    }
    return true;
  }
  return false;
}

void Transport::OnIdentification() {
  Trace(kLevelEvents, L"RECV : Remote Identifier = '%1!hs!'", remoteLine_);
  VReportMessageParams error;
  const VString answer = AnswerIdentification(remoteLine_, error);
  if (answer.IsEmpty()) return Fail(error);
  if (localLine_.IsEmpty()) localLine_ = answer;
  if (!ChangeState(State::ExpectServerKey)) return;
  Trace(kLevelEvents, L"SEND : Our Identifier = '%1!hs!'", localLine_);
  Write(AsBytes(localLine_ + "\n"));
}

// False when there is none to be had.
bool Transport::ReadPacket() {
  using enum PacketReader::Result;
  const PacketReader::Result result = reader_.Read(received_->GetUnread());
  if (result == Incomplete) return false;
  if (result == Packet) {
    received_->Consume(reader_.GetPacketSize());
    Dispatch(reader_.GetPayload());
    return true;
  }
  // With one packet misread, the start of the next can't be found, so this is never reset.
  isUnreadable_ = true;
  if (result == Attack) Trace(kLevelEvents, L"crc32 compensation attack: network attack detected");
  Fail(VReportMessageParams(result == InvalidLength        ? msg::PacketHeaderInvalid
                            : result == InvalidCompression ? msg::CompressionError
                                                           : msg::Ssh1CrcMismatch));
  return false;
}

// ---- Sending. ----

void Transport::SendPacket(ISSHPacket* packet) {
  // Packets are dropped before a connection exists, and from SendDisconnect on, so that nothing
  // follows the DISCONNECT.
  if (state_ < State::Closing) return;
  queue_.push_back(PacketPointer::Retain(packet));
  WriteQueued();
}

void Transport::ReleaseOutput() {
  if (--outputHolds_ == 0) WriteQueued();
}

// A caller that hears of a written packet may send another while this runs. That is only queued.
void Transport::WriteQueued() {
  if (std::exchange(isWriting_, true)) return;
  const Self self = Self::Retain(this);
  while (socket_ && !queue_.empty() && outputHolds_ == 0 && writesInFlight_ < writeBuffers_.count) {
    SSHPacket out(0, /*sensitive=*/true);
    // The size is a threshold, not a limit: at 2048, a batch of 1500 bytes still takes another
    // packet, and the last may go beyond.
    while (!queue_.empty() && out.GetLength() < writeBuffers_.size) {
      // Taken off the queue first, since encoding may close the transport, which empties the
      // queue, or add packets to it.
      const PacketPointer packet = std::move(queue_.front());
      queue_.pop_front();
      Encode(*packet, out);
    }
    if (socket_ && !out.IsEmpty()) Write(out.GetView());
  }
  // Must come before IsAllWritten, which is false while the flag is set.
  isWriting_ = false;
  if (!IsAllWritten()) return;
  // CloseTransport leaves the state Closed, so the next line doesn't touch the socket that is
  // gone.
  if (state_ == State::SendDisconnect) CloseTransport();
  if (state_ == State::Closing) socket_->Shutdown(SHUT_WR);  // the server closes in answer
}

void Transport::Encode(ISSHPacket& packet, SSHPacket& out) {
  const size_t length = packet.Prepare();
  // A packet that comes to nothing when prepared is skipped, and its Send isn't called.
  if (length == 0) return;
  SSHPacket payload(length, /*sensitive=*/true);
  packet.CopyPayload(payload.PutRoom(length));
  TracePayload(payload.GetView(), ChannelData::Hide, kLevelPackets, L"[SEND] : \r\n", *this, {});
  if (const uint32_t failure = writer_.Write(payload.GetView(), out)) {
    return CloseTransport(failure);
  }
  // The session key message itself goes out in clear. The cipher applies from the next packet on,
  // even within the same batch.
  if (payload.GetMessageNumber() == SSH_CMSG_SESSION_KEY && keyStep_ == KeyStep::SessionKeyQueued) {
    writer_.SetCipher(exchange_.TakeSendCipher());
    keyStep_ = KeyStep::SessionKeySent;
  }
  packet.Send();
}

void Transport::Write(SSHPacket::Bytes bytes) {
  ++writesInFlight_;
  const auto buffer = MakeObject<VBasicBuffer>(bytes.data(), bytes.size(), /*secure=*/true);
  socket_->Write(nullptr, buffer.Get());
}

void Transport::OnWrite(void*, SocketStatus status, IBuffer*, uint64_t bytes) {
  const Self self = Self::Retain(this);
  --writesInFlight_;
  bytesSent_ += bytes;
  if (status != 0) return CloseTransport(IsGone(status) ? 0 : status);
  // WriteQueued is running further up the stack and will see the lower count itself.
  if (isWriting_) return;
  WriteQueued();
  // The queue may have shrunk below the limit that kept MayRead false.
  ContinueReceiving();
}

void Transport::EnableCompression() {
  if (!config_) return;
  const int level = config_->GetAlgorithmLists().compressionLevel;
  if (reader_.EnableCompression() && writer_.EnableCompression(level)) return;
  CloseTransport(msg::CompressionError);
}

// ---- Closing. ----

void Transport::Fail(const VReportMessageParams& error) {
  Disconnect(DisconnectReason::ProtocolError, error, VReportMessageParams(), /*force=*/false);
}

void Transport::Disconnect(DisconnectReason, const VReportMessageParams& description,
                           const VReportMessageParams& localError, bool force) {
  const Self self = Self::Retain(this);
  NoteEnd(CloseInitiator::ThisSide, localError != 0 ? localError : description);
  if (state_ <= State::Closing) return;
  const VUnicodeString text = description.GetSingleLineTextTrimmed();
  Trace(kLevelEvents, L"SEND: Disconnect packet: %1", text);
  // The server's version isn't settled yet, so there is no packet format to send a DISCONNECT in.
  if (state_ == State::ExpectIdentifier && !force) return CloseQuietly();

  const SSHPacketPointer packet = SSHPacket::Message(SSH_MSG_DISCONNECT);
  packet->PutUTF8String(text.c_str(), this);
  // Goes behind packets already queued, which are still sent. WriteQueued closes the transport
  // when the last write is done.
  queue_.push_back(packet);
  ChangeState(State::SendDisconnect);
  WriteQueued();
}

void Transport::Close(bool force) {
  const Self self = Self::Retain(this);
  if (force) return CloseTransport();
  if (state_ == State::TransportStopping) return;
  if (state_ <= State::Closing) return CloseQuietly();
  // This state is still above Closing, so a busy service can go on sending and receiving until it
  // is done.
  ChangeState(State::TransportStopping);
  const auto service = service_;
  if (!service || service->IsIdle()) CloseQuietly();
}

void Transport::CloseQuietly() {
  const Self self = Self::Retain(this);
  // SendDisconnect is left as it is, so that the message on its way out isn't cut off.
  if (state_ > State::Closing) ChangeState(State::Closing);
  if (IsAllWritten()) CloseTransport();  // else WriteQueued goes on from here
}

void Transport::CloseTransport(SocketStatus status) {
  if (state_ == State::Closed) return;
  const Self self = Self::Retain(this);
  const VReportMessageParams error(status);
  // Set before anything is told or released, so that a nested call returns at the check above.
  ChangeState(State::Closed);
  // Moving the pointer out also ends the loop in WriteQueued, if that is what led here.
  if (const SocketPointer socket = std::move(socket_)) socket->Close();
  const auto unsent = std::exchange(queue_, {});
  // A reason noted earlier, as by Disconnect, takes precedence over the status that came with the
  // socket's end.
  const bool wasDecided = closeInitiator_ != CloseInitiator::Nobody;
  const VReportMessageParams& reason = wasDecided ? closeReason_ : error;
  if (const auto service = std::move(service_)) service->OnTransportClosed(reason);

  Trace(kLevelEvents, L"%1", DescribeTotals().GetTextTrimmed());
  if (const auto sink = std::move(sink_)) sink->OnClosed(reason, closeInitiator_, 0, nullptr);
  config_.Release();
  clientObject_.Release();
}

}  // namespace SSH1
