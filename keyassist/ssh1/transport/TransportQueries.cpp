// What a transport's owner sets, sends and asks.

#include <algorithm>

#include "keyassist/ssh1/transport/Transport.h"
#include "ssh/packet/RemoteIdentification.h"

namespace SSH1 {

using namespace SSH2;

size_t Transport::SetWriteBufferSize(size_t bytes) {
  return writeBuffers_.size = kDefaultWriteBuffers.LimitSize(bytes);
}

unsigned Transport::SetWriteBufferCount(unsigned count) {
  return writeBuffers_.count = kDefaultWriteBuffers.LimitCount(count);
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
  ParseRemoteIdentification(remote, remoteLine_, notSsh2);  // fails, but reads the software's name
  name = remote.GetSoftwareName();
  version = remote.GetSoftwareVersion();
  return true;
}

}  // namespace SSH1
