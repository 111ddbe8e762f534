// What a transport's owner sets, sends and asks.

#include <algorithm>

#include "Library/VUtils/net/IWrapperSocket.h"
#include "keyassist/ssh1/transport/Transport.h"
#include "ssh/packet/RemoteIdentification.h"
#include "ssh/packet/SshMessages.h"

namespace SSH1 {

using namespace SSH2;

static constexpr size_t kSmallestBuffer = 256;
static constexpr unsigned kMostBuffers = 1024;

size_t Transport::SetWriteBufferSize(size_t bytes) {
  writeBufferSize_ = std::clamp(bytes ? bytes : kDefaultWriteSize, kSmallestBuffer, kLargestBuffer);
  return writeBufferSize_;
}

unsigned Transport::SetWriteBufferCount(unsigned count) {
  return writeBufferCount_ = std::min(count ? count : kDefaultBufferCount, kMostBuffers);
}

size_t Transport::SetReadBufferSize(size_t bytes) {
  readBufferSize_ = std::clamp(bytes ? bytes : kDefaultReadSize, kSmallestBuffer, kLargestBuffer);
  return readBufferSize_;
}

unsigned Transport::SetReadBufferCount(unsigned count) {
  return readBufferCount_ = std::min(count ? count : kDefaultBufferCount, kMostBuffers);
}

void Transport::WrapSocket(IWrapperSocket* wrapper) {
  ISocket* socket = socket_.Detach();
  if (socket) wrapper->Wrap(&socket, this);
  socket_ = SocketPointer(socket);
}

void Transport::SendIgnore(size_t size) {
  Trace(kLevelKeepAlives, L"SEND: SSH_MSG_IGNORE");
  const SSHPacketPointer packet = SSHPacket::Message(SSH_MSG_IGNORE);
  packet->PutUInt32(static_cast<uint32_t>(size));
  if (packet->PutRandomBytes(size)) SendPacket(packet);
}

void Transport::SendDebug(bool, const wchar_t* message, const char*) {
  Trace(kLevelEvents, L"SEND: SSH_MSG_DEBUG");
  const SSHPacketPointer packet = SSHPacket::Message(SSH_MSG_DEBUG);
  packet->PutUTF8String(message, this);
  SendPacket(packet);
}

void Transport::Output(int level, const VUnicodeString& text) {
  const auto sink = sink_;
  if (sink && sink->GetDebugLevel() >= level && !sink->OnDebugText(text, level, kLocal)) {
    OutputLine(level, text);
  }
}

void Transport::OutputLine(int level, const VUnicodeString& text) {
  if (const auto sink = sink_) {
    sink->OnReportMessage(VReportMessageParams(msg::TraceText).With(text), level, kLocal);
  }
}

uint32_t Transport::ClampMaxPacketSize(uint32_t size) const {
  constexpr uint32_t kLargestCompressed = 32768;
  return writer_.IsCompressing() ? std::min(size, kLargestCompressed) : size;
}

bool Transport::GetCiphers(VString* send, VString* receive) const {
  const VString name = exchange_.GetCipherName();
  if (send) *send = name;
  if (receive) *receive = name;
  return !name.IsEmpty();
}

bool Transport::GetRemoteIdentification(VString& out) const {
  out = remoteLine_;
  return !out.IsEmpty();
}

bool Transport::GetRemoteSoftware(VString& name, VString& version) const {
  if (remoteLine_.IsEmpty()) return false;
  RemoteIdentification remote;
  VReportMessageParams notSsh2;
  ParseRemoteIdentification(remote, remoteLine_, notSsh2);
  name = remote.GetSoftwareName();
  version = remote.GetSoftwareVersion();
  return true;
}

SocketStatus Transport::GetLocalAddress(IInternetAddress** out) {
  return socket_ ? socket_->GetLocalAddress(out) : ENOTCONN;
}

SocketStatus Transport::GetRemoteAddress(IInternetAddress** out) {
  return socket_ ? socket_->GetPeerAddress(out) : ENOTCONN;
}

bool Transport::GetRemoteFQDN(IHostnameResolverSink* sink, void* context, VString& name) {
  IDeferredProcedureDispatcher* loop = config_ ? config_->GetLookupDispatcher() : nullptr;
  return remoteHostName_.Get(socket_.Get(), this, sink, context, loop, name);
}

void Transport::OnResolved(void*, const IReportMessageParams* status,
                           const HostnameResolution* result) {
  remoteHostName_.OnResolved(status, result);
}

}  // namespace SSH1
