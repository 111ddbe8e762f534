/*
 * Runs one SSH connection from the first line to the closed socket. OnRead adds bytes to
 * received_, from which first the identification and then packets are taken and dispatched;
 * OnWrite reports progress of output_, and either may let reading go on. The states are compared
 * by their order, and below Closing input is dropped. Closing goes through Disconnect, which sends
 * a reason, or CloseQuietly, which lets queued packets out; both end in CloseTransport. Callbacks
 * may drop the last outside reference, so many methods hold one to themselves.
 */
#include "ssh/transport/Transport.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include <algorithm>
#include <utility>

#include "Library/VUtils/log/HexDump.h"
#include "Library/VUtils/net/LingeringClose.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/packet/TransportMessages.h"
#include "ssh/transport/LibrarySettings.h"

namespace SSH2 {

using enum TransportState;

// Answers wait until the peer reads them. When they take more memory than this, we stop reading
// what it asks.
static constexpr size_t kMostWaiting = 1 << 20;
// 4 MiB. It is a hard limit: reaching it ends the connection, while reaching kMostWaiting only
// pauses reading.
static constexpr size_t kMostWaitingInKeyExchange = 4 * kMostWaiting;

Transport::Transport(bool loopCheck)
    : TransportBase(kReadBuffers),
      loopCheck_(loopCheck),
      output_(*this, *this),
      kex_(*this),
      lastActivity_(connectTime_) {}

// False also when the change was made but the sink, in its callback, moved the transport on, for
// example by closing it. Callers must then stop, as their state is no longer current.
bool Transport::ChangeState(TransportState state) {
  if (!IsChangeAllowed(state_, state)) {
    Trace(kLevelEvents, L"Discarding invalid state change from %1 to %2.", GetStateName(state_),
          GetStateName(state));
    return false;
  }
  Trace(kLevelEvents, L"Changing state from %1 to %2", GetStateName(state_), GetStateName(state));
  state_ = state;
  if (const auto sink = sink_) {
    if (state == ExpectKexInit) sink->OnStateChange(TransportPhase::KeyExchangeExpected);
    if (state == KeyExchange || state == ExpectNewKeys) {
      sink->OnStateChange(TransportPhase::KeyExchange);
    }
    if (state == Connection) sink->OnStateChange(TransportPhase::Connection);
  }
  return state_ == state;
}

// ---- Starting. ----

void Transport::Initialize(ISocket* socket, ITransportSink* sink, ITransportConfig* config) {
  Attach(socket, sink, config);
  sink_->OnReportMessage(GetLibraryVersionMessage(/*withTiming=*/GetDebugLevel() > kLevelDetails),
                         kLevelEvents, kLocal);
}

void Transport::StartConnection() {
  if (!socket_) return;
  const auto self = VUnknownPointer<Transport>::Retain(this);
  const int on = 1;
  // Otherwise a small packet, such as a key press, could wait in the kernel until earlier data is
  // acknowledged.
  socket_->SetOption(TCP_NODELAY, &on, sizeof on, IPPROTO_TCP);
  // Channels take turns only until the kernel has their data. Without a limit it takes megabytes of
  // a download ahead, and on a slow line a shell waits for them.
  constexpr int kMostUnsentBytes = 128 * 1024;
  socket_->SetOption(TCP_NOTSENT_LOWAT, &kMostUnsentBytes, sizeof kMostUnsentBytes, IPPROTO_TCP);
  // Counts from here rather than from construction, as connecting may have taken a while.
  connectTime_ = VGetMonotonicTime();
  if (!ChangeState(ExpectKexInit)) return;

  if (localLine_.IsEmpty()) {
    const Identification& own = GetIdentification(IsServer());
    localLine_ = BuildIdentificationString(own.name, own.version, own.comment);
  }
  Trace(kLevelEvents, L"Using protocol SSH2");
  // The line goes out without waiting for the peer's; each side may send its own first.
  output_.Open(socket_.Get(), localLine_ + "\r\n");
  ContinueReceiving();
}

void Transport::OnConnect(void*, SocketStatus status) {
  if (status == 0) return StartConnection();
  CloseTransport(false, VReportMessageParams(status));
}

// ---- Receiving. ----

void Transport::OnRead(void*, SocketStatus status, IBuffer* buffer) {
  isReading_ = false;
  if (state_ == Closed) return;
  const auto self = VUnknownPointer<Transport>::Retain(this);
  const size_t size = buffer->GetDataLength();
  bytesReceived_ += size;
  received_->Add(size);
  kex_.CountTraffic(size);
  // Past this line the stream has ended or failed, or a write has failed before. The bytes that
  // came until then may still hold whole packets, so they are dealt with before the transport
  // closes.
  if (status == 0 && size > 0 && writeError_ == 0) return ContinueReceiving();

  ProcessReceived();
  if (state_ == Closed) return;
  // A health check sends nothing, closes its half and waits for our identification. The connection
  // stays until that is written: OnWrite then reads again, and this point is reached once more.
  const bool isIdentifying = bytesSent_ == 0 && !output_.IsIdle();
  if (status == 0 && writeError_ == 0 && isIdentifying) return;
  if (status == 0 && size == 0 && writeError_ == 0) {
    Trace(kLevelEvents, L"RECV: TCP/IP close");
    kex_.OnConnectionLost();
  }
  Trace(kLevelPackets, L"RECV: OnRead(dwStatus=0x%1!08x!)", status);
  // An end of the stream, or a peer that is gone, says little about the cause. If a write failed
  // earlier, its error is reported instead; otherwise the status becomes 0.
  if (status == 0 || IsGone(status)) status = writeError_;
  CloseTransport(false, VReportMessageParams(status));
}

// Deals with what has come, and asks for more unless the peer has to wait.
void Transport::ContinueReceiving() {
  // One read at a time: a second would be given the same free room in received_.
  if (isReading_) return;
  ProcessReceived();
  // Dispatching may have closed the transport, or come back here and begun a read already.
  if (!socket_ || isReading_ || MustPeerWait()) return;
  isReading_ = true;
  // The size of a packet in progress makes room for all of it, even if it is larger than the
  // block.
  socket_->Read(nullptr, received_->GetRoom(reader_.GetPacketSize()).Get());
}

bool Transport::MustPeerWait() {
  // Below Closing nothing is answered any more. Reading goes on, so that the end of the stream is
  // noticed.
  if (state_ < Closing) return false;
  if (kex_.IsWaitingForCandidates()) return true;
  const size_t waiting = output_.GetWaitingSize();
  if (!kex_.IsInProgress()) return waiting >= kMostWaiting;
  // During a key exchange answers wait for the new keys, and the new keys for the peer's next
  // message: to stop reading would block both sides for ever.
  if (waiting < kMostWaitingInKeyExchange) return false;
  Disconnect(DisconnectReason::KeyExchangeFailed, VReportMessageParams(msg::KeyExchangeFailed));
  return true;
}

void Transport::ProcessReceived() {
  const OutputHold hold(*this);  // answers to what came together go out together
  if (peerIdentification_ || ReadIdentification()) ReadPackets();
  // Nobody will read these bytes now; left in place they would make the buffer grow with each
  // read.
  if (state_ < Closing || isUnreadable_) received_->Consume(received_->GetUnread().size());
}

void Transport::ReadPackets() {
  while (state_ >= Closing && !isUnreadable_ && !MustPeerWait()) {
    const std::span<uint8_t> unread = received_->GetUnread();
    if (unread.empty()) return;
    const PacketReader::Result result = reader_.Read(unread);
    // Needed before the result is looked at, since a reader that hides a CBC failure consumes
    // bytes and still answers Incomplete. Consume only moves an offset, so a payload within these
    // bytes stays intact for Dispatch.
    received_->Consume(reader_.GetConsumed());
    if (result == PacketReader::Result::Incomplete) return;
    if (result != PacketReader::Result::Packet) return OnUnreadable(result, unread);
    Dispatch(reader_.GetPayload());
  }
}

void Transport::OnUnreadable(PacketReader::Result result, std::span<const uint8_t> received) {
  constexpr size_t kDumpSize = 128;
  // The reader must not be called again after a failure; this flag stops ReadPackets, and
  // ProcessReceived drops what follows.
  isUnreadable_ = true;
  switch (result) {
    case PacketReader::Result::InvalidLength:
      // Only this failure leaves the bytes as they came. After the others they may be deciphered,
      // and would put plain text into the log.
      if (GetDebugLevel() >= kLevelEvents) {
        Output(kLevelEvents,
               VUnicodeString(L"RAW ENCRYPTED PACKET DUMP:\r\n") +
                   FormatHexDump(received.data(), std::min(received.size(), kDumpSize), true));
      }
      [[fallthrough]];
    case PacketReader::Result::InvalidPadding:
      return Disconnect(DisconnectReason::ProtocolError,
                        VReportMessageParams(msg::PacketHeaderInvalid));
    case PacketReader::Result::InvalidTag: {
      VReportMessageParams mismatch(msg::MacMismatch);
      mismatch.AddFormattedInsert(L"%1!u!", reader_.GetSequence());
      return Disconnect(DisconnectReason::MacError, mismatch);
    }
    default:
      OnCompressionFailed();
  }
}

bool Transport::OnCompressionFailed() {
  Disconnect(DisconnectReason::CompressionError, VReportMessageParams(msg::CompressionError));
  return false;
}

// ---- The peer's identification. ----

// False until it has come.
bool Transport::ReadIdentification() {
  VString line;
  while (state_ >= Closing && TakeIdentificationLine(line)) {
    if (std::string_view(line).starts_with("SSH-")) {
      remoteLine_ = line;
      OnIdentification();
      // OnIdentification leaves it empty when it refuses the line, and no packets are read then.
      return peerIdentification_.has_value();
    }
    // A server may send other lines before its identification, a client may not: ServerTransport
    // refuses them all. Disconnect lowers the state, which ends the loop.
    if (!OnPreIdentificationLine(MakePrintable(line))) {
      Disconnect(DisconnectReason::ProtocolError,
                 VReportMessageParams(msg::IdentificationInvalid).With(MakePrintable(line)));
    }
  }
  return false;
}

// False when no whole line has come.
bool Transport::TakeIdentificationLine(VString& line) {
  constexpr size_t kLongestLine = 256;  // with its CR
  std::span<const uint8_t> unread = received_->GetUnread();
  // One byte more than the longest line, to make room for its LF. If the LF is at index 256, the
  // text has 256 bytes and is accepted; 257 bytes without one are too long, whatever follows; 100
  // without one mean waiting for more.
  unread = unread.first(std::min(unread.size(), kLongestLine + 1));
  const auto end = std::ranges::find(unread, '\n');
  std::string text(unread.begin(), end);
  const bool isTooLong = text.size() > kLongestLine;
  if (end == unread.end() && !isTooLong) return false;
  if (GetDebugLevel() >= kLevelPackets) {
    // Includes the LF if there is one.
    const size_t size = std::min(text.size() + 1, unread.size());
    Output(kLevelPackets, VUnicodeString(L"[RECV-IDENT-BUFFER] : \r\n") +
                              FormatHexDump(unread.data(), size, true));
  }
  if (isTooLong) {
    Disconnect(DisconnectReason::ProtocolError,
               VReportMessageParams(msg::IdentificationInvalid).With(MakePrintable(text)));
    return false;
  }
  received_->Consume(text.size() + 1);
  // Lines that end in LF alone are thus taken like those with CR LF.
  std::erase(text, '\r');
  line = VString(std::string_view(text));
  return true;
}

void Transport::OnIdentification() {
  const VString printable = MakePrintable(remoteLine_);
  Trace(kLevelEvents, L"RECV : Remote Identifier = '%1!hs!'", printable);
  // A peer that sends our own line is taken for ourselves, reached in a circle.
  // peerIdentification_ isn't set yet, so it takes `force` to have the reason sent as a message.
  if (loopCheck_ && localLine_.find(remoteLine_) != VString::npos) {
    return Disconnect(DisconnectReason::HostNotAllowed, VReportMessageParams(msg::ConnectionLoops),
                      VReportMessageParams(), /*force=*/true);
  }
  RemoteIdentification remote;
  VReportMessageParams error;
  if (!ParseRemoteIdentification(remote, remoteLine_, error)) {
    return Disconnect(DisconnectReason::ProtocolError, error);
  }
  TraceCapabilities(remote.capabilities, *this);
  capabilities_ = remote.capabilities;
  // Set only for a line that could be parsed. From here on ReadPackets runs, and Disconnect sends
  // a message instead of just closing.
  peerIdentification_ = std::move(remote);
  kex_.Start();
}

// ---- Sending. ----

void Transport::SendPacket(ISSHPacket* packet) {
  // SendInTurn raises it to the current turn, so the packet goes behind those already queued for
  // that turn and ahead of later ones.
  uint64_t turn = 0;
  SendInTurn(packet, turn);
}

// `turn` belongs to the caller and is raised in place: a channel that stopped at 40 while the
// output went on to 100 continues from 100. Once a DISCONNECT is on its way, packets are dropped
// silently.
void Transport::SendInTurn(ISSHPacket* packet, uint64_t& turn) {
  if (state_ <= SendDisconnect) return;
  lastActivity_ = VGetMonotonicTime();
  // A server sends some answers later, and little else. A client's own requests don't count: if it
  // stopped reading because of them, it and the server would wait for each other.
  const bool isAnswer = isDispatching_ || IsServer();
  // A channel that has sent nothing for a while doesn't get ahead of the others for it.
  turn = std::max(turn, output_.GetTurn());
  output_.SendServicePacket(packet, isAnswer ? PacketOutput::Kind::Answer : PacketOutput::Kind::Own,
                            turn);
}

void Transport::OnWrite(void*, SocketStatus status, IBuffer*, uint64_t bytes) {
  if (state_ == Closed) return;
  const auto self = VUnknownPointer<Transport>::Retain(this);
  bytesSent_ += bytes;
  if (status != 0) {
    Trace(kLevelPackets, L"RECV: OnWrite(dwStatus=0x%1!08x!)", status);
    // Kept for OnRead: if a read is in flight, the transport closes only when that ends, and then
    // reports this error.
    if (!IsGone(status)) writeError_ = status;
    output_.Close();
    // What the peer said last may still be there to read.
    if (!isReading_) CloseTransport(false, VReportMessageParams(writeError_));
    return;
  }

  output_.OnWritten();
  kex_.CountTraffic(bytes);
  // The last bytes are out: the DISCONNECT, or for an unidentified peer our line.
  if (output_.IsIdle() && state_ <= SendDisconnect) return OnDisconnectSent();
  // Only our half is closed. The peer sees the end of the stream and closes its own, which OnRead
  // turns into CloseTransport.
  if (output_.IsIdle() && state_ == Closing) socket_->Shutdown(SHUT_WR);
  // Reading may have paused because too many answers were waiting; some may have gone out now.
  ContinueReceiving();
}

void Transport::OnOutputFailed(const VReportMessageParams& error) {
  if (error == msg::CompressionError) {
    OnCompressionFailed();
  } else {
    CloseTransport(false, error);
  }
}

// ---- Closing. ----

void Transport::Disconnect(DisconnectReason reason, const VReportMessageParams& description,
                           const VReportMessageParams& localError, bool force) {
  const auto self = VUnknownPointer<Transport>::Retain(this);
  NoteEnd(CloseInitiator::ThisSide, localError != 0 ? localError : description);
  // From Closing down the connection is already ending, and no second message is sent.
  if (state_ <= Closing) return;
  Trace(kLevelEvents, L"SEND: Disconnect packet: %1", description.GetText());
  if (!peerIdentification_ && !force) return CloseUnidentified();

  const SSHPacketPointer packet = SSHPacket::Message(SSH_MSG_DISCONNECT);
  packet->PutUInt32(static_cast<uint32_t>(reason));
  packet->PutUTF8String(description.GetText());
  packet->PutString("en");
  if (!ChangeState(SendDisconnect)) return;
  // Comes before the packet is queued, because OnDisconnectSent of a server closes at once unless
  // the timer set here is running.
  OnDisconnecting();
  // Service packets are held back during a key exchange, and the message would be stuck among
  // them. Otherwise it takes the last turn, so that what services have queued goes out first.
  if (kex_.IsInProgress()) {
    output_.SendTransportPacket(packet.Get());
  } else {
    output_.SendServicePacket(packet.Get(), PacketOutput::Kind::Own, PacketOutput::kLastTurn);
  }
}

// A peer that doesn't speak SSH-2 can read no message, but our identification.
void Transport::CloseUnidentified() {
  if (state_ < ExpectKexInit) return CloseQuietly();
  if (!ChangeState(SendDisconnect)) return;
  OnDisconnecting();
  // Our identification may still be on its way to the socket, and it is all that such a peer can
  // read.
  if (output_.IsIdle()) OnDisconnectSent();  // else OnWrite does it
}

// Without `force` a busy service may finish first: its IsIdle returns false, and it calls
// CloseQuietly later.
void Transport::Close(bool force) {
  const auto self = VUnknownPointer<Transport>::Retain(this);
  if (force) return CloseTransport(true);
  // A close is already under way. IsIdle must be called only once, so a repeated Close does
  // nothing.
  if (state_ == TransportStopping || afterKeyExchange_ != AfterKeyExchange::GoOn) return;
  const auto service = service_;
  if (state_ < ExpectKexInit || !service || service->IsIdle()) return CloseQuietly();

  // The service goes on, for which it may need the new keys.
  if (state_ == Connection && !kex_.IsInProgress()) {
    ChangeState(TransportStopping);
  } else if (state_ >= ExpectKexInit && afterKeyExchange_ == AfterKeyExchange::GoOn) {
    // The exchange still needs its own states, so the change waits for OnKeysExchanged. If IsIdle
    // has led to a CloseQuietly that asked for Close, that wish stays.
    afterKeyExchange_ = AfterKeyExchange::Stop;
  }
}

// Lets queued packets out, then closes without a DISCONNECT. From Connection with packets queued,
// the state becomes Closing and OnWrite shuts our half when the queue is empty. With nothing
// queued it passes through Closing and AlmostClosed and closes at once. Before the first key
// exchange is done, the queue isn't waited for.
void Transport::CloseQuietly() {
  if (state_ == Closed) return;
  const auto self = VUnknownPointer<Transport>::Retain(this);
  const bool isRekeying = kex_.IsFirstExchangeDone() && state_ > TransportStopping &&
                          (state_ != Connection || kex_.IsInProgress());
  if (isRekeying) {  // what waits can only go out under the new keys
    afterKeyExchange_ = AfterKeyExchange::Close;
    return;
  }
  if (state_ > Closing) ChangeState(Closing);
  if (kex_.IsFirstExchangeDone() && !output_.IsIdle()) return;  // OnWrite goes on from here
  if (state_ == Closing) ChangeState(AlmostClosed);
  CloseTransport(false);
}

void Transport::OnKeysExchanged() {
  // Reset first, since CloseQuietly may set it anew.
  const AfterKeyExchange next = std::exchange(afterKeyExchange_, AfterKeyExchange::GoOn);
  if (next == AfterKeyExchange::Stop) ChangeState(TransportStopping);
  if (next == AfterKeyExchange::Close) CloseQuietly();
}

void Transport::CloseTransport(bool force, VReportMessageParams error) {
  if (state_ == Closed) return;
  const auto self = VUnknownPointer<Transport>::Retain(this);
  // Worked out before ChangeState overwrites the state. An error of 0 would tell the service and
  // the sink that nothing went wrong.
  const bool isConnecting =
      state_ == NotConnected || (state_ >= ExpectKexInit && state_ < Connection && !probeOnly_);
  if (error == 0 && isConnecting) error = VReportMessageParams(msg::ConnectionClosed);
  Trace(kLevelPackets, L"RECV: CloseTransport(rmpTransportError=0x%1!08x!)", error.GetMessageId());

  // Comes before all callbacks: whatever they call on the transport then finds it closed, and a
  // nested CloseTransport returns at once.
  ChangeState(Closed);
  output_.Close();
  if (const SocketPointer socket = std::move(socket_)) {
    if (force) {
      socket->Shutdown(SHUT_RD);
      socket->Close();
    } else {
      CloseWhenDelivered(socket);
    }
  }
  // The service and then the sink are taken out of their members before they are called, so
  // neither can be told twice.
  if (const auto service = std::move(service_)) service->OnTransportClosed(error);

  Trace(kLevelEvents, L"%1", DescribeTotals().GetText());

  // A reason that was noted explains the end better than the socket's error, which may be a mere
  // consequence of it.
  const bool isReasonNoted = closeInitiator_ != CloseInitiator::Nobody;
  if (const auto sink = std::move(sink_)) {
    sink->OnClosed(isReasonNoted ? closeReason_ : error, closeInitiator_, closeFlags_,
                   isReasonNoted ? kex_.GetOffer() : nullptr);
  }
  // Only now, as the sink may have been handed the offer that belongs to it.
  kex_.Close();
  config_.Release();
}

// ---- Services. ----

void Transport::RegisterService(const char* name, ServiceFactory factory) {
  services_[name] = std::move(factory);
}

// The log-in is over. The sink is held in a local, since OnStateChange may close the transport and
// release the member before OnConnected is called.
void Transport::SetService(Service* service) {
  const auto self = VUnknownPointer<Transport>::Retain(this);
  service_ = service;
  isLoggingIn_ = false;
  const auto sink = sink_;
  if (!sink) return;
  sink->OnStateChange(TransportPhase::Connection);
  sink->OnConnected();
}

// Until this call a delayed method leaves packets uncompressed in both directions. The flag
// outlives the present compressors, which a later key exchange may replace.
void Transport::StartDelayedCompression() {
  delayedCompressionStarted_ = true;
  if (Compressor* compressor = output_.GetWriter().GetCompressor()) compressor->Activate();
  if (Decompressor* decompressor = reader_.GetDecompressor()) decompressor->Activate();
}

bool Transport::KeepsCompressionActive() const {
  return delayedCompressionStarted_ && HandlesDelayedCompressionAtRekey();
}

uint32_t Transport::ClampMaxPacketSize(uint32_t size) const {
  return output_.GetWriter().GetCompressor() ? std::min<uint32_t>(size, kStandardPacketSize) : size;
}

// CloseTransport releases the configuration, so it may be null here.
bool Transport::SendsUtf8() const {
  return (config_ && config_->ForceUtf8()) || IPacketPump::SendsUtf8();
}

}  // namespace SSH2
