#include "ssh/connection/TcpChannel.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <string.h>

#include <algorithm>

#include "CommonCrypto/primitives/ByteOrder.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/net/LingeringClose.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "ssh/connection/ConnectionService.h"
#include "ssh/packet/ConnectionMessages.h"
#include "ssh/packet/RemoteIdentification.h"
#include "ssh/packet/SSH1Messages.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

static constexpr size_t kHeadSize = 9;  // of a data message: number, recipient and length
static constexpr size_t kWriteSize = 64 * 1024;
static constexpr char kDirectType[] = "direct-tcpip";
static constexpr char kForwardedType[] = "forwarded-tcpip";
static constexpr char kAgentType[] = "auth-agent@openssh.com";

void ITcpChannelSink::OnAgentRequest(TcpChannel& channel) {
  channel.Refuse(OpenFailure::AdministrativelyProhibited,
                 VReportMessageParams(msg::OpenProhibited));
}

TcpChannel::TcpChannel(IPacketPump& pump, ITcpChannelSink& sink)
    : pump_(pump), sink_(VUnknownPointer<ITcpChannelSink>::Retain(&sink)) {
  SetWindowSize(0);
  SetMaxPacketSize(0);
  SetReadBufferCount(0);
  SetReadBufferSize(0);
}

void TcpChannel::SetWindowSize(uint32_t bytes) {
  // Clients buffer as much as the window lets them send, and get slower with buffers above 4 MiB.
  constexpr uint32_t kDefault = 4 << 20;
  window_ = bytes == 0 ? kDefault : std::clamp(bytes, 0x100u, 0x8000000u);
}

void TcpChannel::SetMaxPacketSize(uint16_t bytes) {
  maxPacket_ = bytes == 0 ? 0x8000 : std::clamp<uint16_t>(bytes, 0x100, 35000);
}

void TcpChannel::SetReadBufferCount(uint32_t count) {
  readBufferCount_ = count == 0 ? 3 : std::min(count, 1024u);
}

void TcpChannel::SetReadBufferSize(uint32_t bytes) {
  readBufferSize_ = bytes == 0 ? 0 : std::clamp(bytes, 0x100u, 0x1000000u);
}

// Logs show this, and the peer may have chosen the name.
VString TcpChannel::Host::GetText() const {
  return FormatHostPort(MakePrintable(host).c_str(), port);
}

// ---- The peer asks for a connection. ----

void TcpChannel::Serve(IChannelProcessor& channel) {
  channel_ = &channel;
  channel.SetSink(this);
}

// False for a port above 65535, which must not be cut down to another one, and for a name that is
// too long for any host. Such a name is cut, as the channel keeps it.
static bool ReadHost(SSHPacket& packet, VString& host, uint16_t& port) {
  constexpr size_t kLongestName = 255;
  uint32_t number;
  packet.GetString(host);
  packet.GetUInt32(&number);
  port = static_cast<uint16_t>(number);
  const bool isTooLong = host.length() > kLongestName;
  if (isTooLong) host = host.Left(kLongestName);
  return number == port && !isTooLong;
}

static VString GetType(const SSHPacket& open) {
  if (open.GetMessageNumber() == SSH1::SSH_SMSG_AGENT_OPEN) return kAgentType;
  if (open.GetMessageNumber() == SSH1::SSH_SMSG_X11_OPEN) return "x11";
  if (open.GetMessageNumber() == SSH1::SSH_MSG_PORT_OPEN) return kForwardedType;
  SSHPacket start = SSHPacket::View(open.GetView());
  VString type;
  start.Skip(1);
  start.GetString(type);
  return type;
}

void TcpChannel::OnOpenRequest(SSHPacket& open) {
  const auto sink = sink_;
  type_ = GetType(open);
  if (type_ == kAgentType) {
    description_ = peerDescription_ = source_.host = type_;
    return sink->OnAgentRequest(*this);
  }
  if (pump_.GetProtocolVersion() == 1) return OnSsh1PortOpen(open);

  const bool isForwarded = type_ == kForwardedType;
  Host named, originator;
  const bool isValid = ReadHost(open, named.host, named.port);
  ReadHost(open, originator.host, originator.port);
  peerDescription_ = originator.GetText();
  source_ = isForwarded ? named : originator;
  if (!isForwarded) SetTarget(named.host, named.port);
  AskToConnect(isValid);
}

// An SSH-1 server names the target. Only some add a text about the originator.
void TcpChannel::OnSsh1PortOpen(SSHPacket& open) {
  if (type_ != kForwardedType) {
    return Refuse(OpenFailure::UnknownChannelType, VReportMessageParams(msg::OpenTypeUnknown));
  }
  Host named;
  const bool isValid = ReadHost(open, named.host, named.port);
  SetTarget(named.host, named.port);
  VString originator;
  if (open.GetRemaining() > 0) open.GetString(originator);
  peerDescription_ = MakePrintable(originator);
  AskToConnect(isValid);
}

void TcpChannel::AskToConnect(bool isValid) {
  if (!isValid) {
    return Refuse(OpenFailure::ConnectFailed, VReportMessageParams(msg::OpenConnectFailed));
  }
  const auto sink = sink_;
  sink->OnConnectRequest(*this);
}

void TcpChannel::SetTarget(const VString& host, uint16_t port) {
  target_ = {host, port};
  description_ = target_.GetText();
}

void TcpChannel::Refuse(OpenFailure reason, const VReportMessageParams& text) {
  const auto sink = std::move(sink_);
  if (const auto channel = std::move(channel_)) channel->RejectOpen(reason, text);
}

void TcpChannel::Connect(const SocketPointer& socket, const AddressPointer& address) {
  if (!channel_) return;  // the peer has left meanwhile
  socket_ = socket;
  socket->SetSink(this);
  const SocketStatus status = socket->Create(address.Get());
  if (status != 0) return OnConnect(nullptr, status);
  socket->Connect(nullptr, address.Get());
}

void TcpChannel::OnConnect(void*, SocketStatus status) {
  if (!socket_) return;
  if (status != 0) {
    CloseSocket();
    const auto sink = sink_;
    return sink->OnConnectFailed(*this, status);
  }
  sink_.Release();
  channel_->ConfirmOpen(window_, maxPacket_);
  StartReading();
}

// ---- The peer is offered a connection. ----

SSHPacketPointer TcpChannel::BeginOpen(const char* type, ISocket& socket) {
  type_ = type;
  socket_ = &socket;
  socket.SetSink(this);
  channel_ = CreateChannelProcessor(pump_);
  channel_->SetSink(this);
  return channel_->Open(type, window_, maxPacket_);
}

static void PutHost(SSHPacket& packet, const VString& host, uint16_t port) {
  packet.PutString(host);
  packet.PutUInt32(port);
}

static void PutHost(SSHPacket& packet, const IInternetAddress& address) {
  PutHost(packet, address.ToNarrowString(/*withPort=*/false), address.GetPort());
}

void TcpChannel::OpenForwardedTcpip(ISocket& socket, const VString& host, uint16_t port,
                                    const IInternetAddress& originator) {
  peerDescription_ = kForwardedType;
  OpenTcpip(kForwardedType, socket, {host, port}, originator);
}

void TcpChannel::OpenDirectTcpip(ISocket& socket, const VString& host, uint16_t port,
                                 const IInternetAddress& originator) {
  target_ = {host, port};
  peerDescription_ = target_.GetText();
  OpenTcpip(kDirectType, socket, target_, originator);
}

void TcpChannel::OpenTcpip(const char* type, ISocket& socket, const Host& named,
                           const IInternetAddress& originator) {
  description_ = originator.ToNarrowString(/*withPort=*/true);
  const SSHPacketPointer open = BeginOpen(type, socket);
  if (open) {
    PutHost(*open, named.host, named.port);
    if (pump_.GetProtocolVersion() != 1) PutHost(*open, originator);
  }
  SendOpen(open);
}

void TcpChannel::OpenX11(ISocket& socket, const IInternetAddress& originator) {
  description_ = originator.ToNarrowString(/*withPort=*/true);
  peerDescription_ = "x11";
  const SSHPacketPointer open = BeginOpen("x11", socket);
  if (open) PutHost(*open, originator);
  SendOpen(open);
}

void TcpChannel::OpenAgent(ISocket& socket) {
  description_ = "forwarded-agent-connection";
  peerDescription_ = "ssh-agent";
  SendOpen(BeginOpen(kAgentType, socket));
}

void TcpChannel::SendOpen(const SSHPacketPointer& open) {
  if (!open) {  // the connection is gone
    sink_.Release();
    channel_.Release();
    return CloseSocket();
  }
  channel_->SendPacket(open);
  pump_.Trace(kLevelDetails, L"SEND[%1!u!]: Send SSH_MSG_CHANNEL_OPEN(\"%2!hs!\")",
              channel_->GetLocalChannel(), type_);
}

void TcpChannel::OnOpenConfirmation() {
  sink_.Release();
  StartReading();
}

void TcpChannel::OnOpenFailure(uint32_t message, const wchar_t* description, const char*) {
  channel_.Release();
  CloseSocket();
  if (const auto sink = std::move(sink_)) sink->OnOpenFailed(*this, message, description);
}

// ---- From the socket to the peer. ----

void TcpChannel::StartReading() {
  const int on = 1;
  socket_->SetOption(TCP_NODELAY, &on, sizeof on, IPPROTO_TCP);
  uint32_t size = readBufferSize_;
  if (size == 0) {
    // A full buffer makes two whole packets of the usual size.
    const uint32_t most = 2 * std::clamp(channel_->GetRemoteMaxData(), 8192u, 32768u);
    size = std::clamp(channel_->GetRemoteWindow() / 2, 1024u, most);
  }
  for (uint32_t i = 0; i < readBufferCount_; ++i) {
    socket_->Read(nullptr, MakeObject<VBasicBuffer>(size).Get());
  }
}

void TcpChannel::OnRead(void*, SocketStatus status, IBuffer* buffer) {
  if (!socket_) return;
  if (buffer->GetDataLength() > 0) {
    if (!channel_) return socket_->Read(nullptr, buffer);  // the peer has left: it is dropped
    received_.push_back(VUnknownPointer<IBuffer>::Retain(buffer));
    unsent_ += buffer->GetDataLength();
    return SendReceived();
  }
  if (hasSocketEnded_) return;  // each read that was waiting hears of the end
  hasSocketEnded_ = true;
  if (status != 0) OnSocketFailed(L"RECV[%1!u!]: error reading data: %2", status);
  EndWhatIsDone();
}

size_t TcpChannel::GetSendableSize() const {
  if (!channel_ || !channel_->IsOpen()) return 0;
  return std::min<size_t>({unsent_, channel_->GetRemoteWindow(), channel_->GetRemoteMaxData()});
}

void TcpChannel::SendReceived() {
  if (isQueued_ || GetSendableSize() == 0) return;
  isQueued_ = true;
  channel_->SendPacket(PacketPointer::Retain(this));
}

size_t TcpChannel::Prepare() {
  sending_ = GetSendableSize();
  if (sending_ == 0) {  // the channel has closed meanwhile
    isQueued_ = false;
    return 0;
  }
  channel_->ConsumeRemoteWindow(static_cast<uint32_t>(sending_));
  return kHeadSize + sending_;
}

void TcpChannel::CopyPayload(uint8_t* out) const {
  out[0] = SSH_MSG_CHANNEL_DATA;
  StoreBig(out + 1, channel_->GetRemoteChannel());
  StoreBig(out + 5, static_cast<uint32_t>(sending_));
  out += kHeadSize;
  size_t offset = sentOfFirst_;
  for (size_t left = sending_, i = 0; left > 0; ++i) {
    const IBuffer& buffer = *received_[i];
    const size_t size = std::min(buffer.GetDataLength() - offset, left);
    memcpy(out, static_cast<const uint8_t*>(buffer.GetData()) + offset, size);
    out += size;
    left -= size;
    offset = 0;
  }
}

uint8_t TcpChannel::GetMessageNumber() const {
  return SSH_MSG_CHANNEL_DATA;
}

void TcpChannel::Send() {
  isQueued_ = false;
  unsent_ -= sending_;
  sentOfFirst_ += sending_;
  while (!received_.empty() && sentOfFirst_ >= received_.front()->GetDataLength()) {
    const auto buffer = std::move(received_.front());
    received_.pop_front();
    sentOfFirst_ -= buffer->GetDataLength();
    if (!hasSocketEnded_) socket_->Read(nullptr, buffer.Get());
  }
  SendReceived();
  EndWhatIsDone();
}

void TcpChannel::Trace(int level, const wchar_t* prefix, IDebugOutput& output) const {
  output.Trace(level, L"%1Port Forward: Packet not logged.", prefix ? prefix : L"");
}

// ---- From the peer to the socket. ----

void TcpChannel::OnChannelReceive(SSHPacket::Bytes data, SSHPacket&) {
  if (!socket_ || hasFailed_) return Acknowledge(data.size());
  while (!data.empty()) {
    // What comes while the socket is busy shares its next write.
    if (unwritten_.size() < 2 ||
        unwritten_.back()->GetDataLength() == unwritten_.back()->GetCapacity()) {
      unwritten_.push_back(GetWriteBuffer());
    }
    IBuffer& buffer = *unwritten_.back();
    const size_t size = std::min(data.size(), buffer.GetCapacity() - buffer.GetDataLength());
    buffer.Append(data.data(), size);
    data = data.subspan(size);
    if (unwritten_.size() == 1) WriteNextOrShutDown();
  }
}

VUnknownPointer<IBuffer> TcpChannel::GetWriteBuffer() {
  if (spare_.empty()) return MakeObject<VBasicBuffer>(kWriteSize);
  const auto buffer = std::move(spare_.back());
  spare_.pop_back();
  buffer->SetDataLength(0);
  return buffer;
}

void TcpChannel::WriteNextOrShutDown() {
  if (!unwritten_.empty()) {
    socket_->Write(nullptr, unwritten_.front().Get());
  } else if (hasPeerEnded_) {
    socket_->Shutdown(SHUT_WR);
  }
}

void TcpChannel::OnWrite(void*, SocketStatus status, IBuffer* buffer, uint64_t) {
  if (!socket_) return;
  if (pending_) pending_->NoteProgress();
  constexpr size_t kMostSpare = 4;
  if (spare_.size() < kMostSpare) spare_.push_back(std::move(unwritten_.front()));
  unwritten_.pop_front();
  Acknowledge(buffer->GetDataLength());
  if (status != 0) {
    OnSocketFailed(L"RECV[%1!u!]: error writing data: %2", status);
    // These bytes will never be written, but the peer may go on sending: what the socket sent
    // before it failed is still on its way to the peer.
    for (const auto& lost : std::exchange(unwritten_, {})) Acknowledge(lost->GetDataLength());
  }
  WriteNextOrShutDown();
  EndWhatIsDone();
}

void TcpChannel::Acknowledge(size_t bytes) {
  written_.Add(bytes);
  written_.EnlargeWindowIfDue(channel_.Get(), window_);
}

void TcpChannel::OnEof() {
  hasPeerEnded_ = true;
  if (socket_ && unwritten_.empty()) WriteNextOrShutDown();
  EndWhatIsDone();
}

void TcpChannel::OnRequest(const char*, bool wantReply, SSHPacket&) {
  if (channel_) channel_->SendFailure(wantReply);
}

// ---- The end. ----

void TcpChannel::OnSocketFailed(const wchar_t* trace, SocketStatus status) {
  hasFailed_ = true;
  if (!channel_) return;  // the SSH connection may have ended, too, and pump_ with it
  pump_.Trace(kLevelEvents, trace, channel_->GetLocalChannel(),
              VReportMessageParams(status).GetSingleLineTextTrimmed());
}

void TcpChannel::EndWhatIsDone() {
  const auto self = VUnknownPointer<TcpChannel>::Retain(this);  // the socket may let go of it
  const bool isAllWritten = unwritten_.empty();
  if (channel_ && hasSocketEnded_ && unsent_ == 0) {
    channel_->SendEof();
    if (hasFailed_ || (hasPeerEnded_ && isAllWritten)) {
      const auto channel = std::move(channel_);
      channel->Close(/*detach=*/false, /*sendExitStatus=*/false);
    }
  }
  if (channel_) return;
  if (!isAllWritten) {
    if (!pending_) pending_.emplace();
    return;
  }
  pending_.reset();
  if (socket_ && !hasSocketEnded_) CloseWhenDelivered(std::exchange(socket_, {}));
  CloseSocket();
  if (const auto channel = std::move(unansweredClose_)) {
    channel->Close(/*detach=*/false, /*sendExitStatus=*/false);
  }
}

// What the peer sent before its CLOSE is still written to the socket. Our CLOSE answers only after
// that, because a client takes it to mean that all has arrived.
void TcpChannel::OnClose(const IReportMessageParams&) {
  sink_.Release();
  if (DelaysClose()) unansweredClose_ = channel_;
  channel_.Release();
  // The program at the socket's other end may not read before its own output is taken. So that is
  // still read, and dropped.
  if (DelaysClose() && !hasSocketEnded_) socket_->Read(nullptr, GetWriteBuffer().Get());
  EndWhatIsDone();
}

void TcpChannel::CloseSocket() {
  if (const SocketPointer socket = std::move(socket_)) socket->Close();
}

}  // namespace SSH2
