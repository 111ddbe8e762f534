/*
 * Writes and reads the body of a KEXINIT. Both methods must keep the lists in the same order: from
 * the ciphers on, each kind first to the server, then to the client.
 */
#include "ssh/transport/KexProposal.h"

#include "ssh/packet/RemoteIdentification.h"
#include "ssh/packet/TransportMessages.h"

namespace SSH2 {

static constexpr size_t kCookieSize = 16;

SSHPacketPointer KexProposal::Write() const {
  const SSHPacketPointer message = SSHPacket::Message(SSH_MSG_KEXINIT);
  if (!message->PutRandomBytes(kCookieSize)) return {};
  for (const VString* list :
       {&kexMethods, &hostKeys, &toServer.ciphers, &toClient.ciphers, &toServer.macs,
        &toClient.macs, &toServer.compressions, &toClient.compressions}) {
    message->PutString(*list);
  }
  message->PutString("");  // languages
  message->PutString("");
  message->PutBoolean(kexPacketFollows);
  // Reserved by the protocol, and sent as zero.
  message->PutUInt32(0);
  return message;
}

void KexProposal::Read(SSHPacket& message) {
  message.Skip(kCookieSize);
  VString languages;
  // Both language lists go into this one variable and are dropped; they are read just to reach the
  // fields behind them.
  for (VString* list :
       {&kexMethods, &hostKeys, &toServer.ciphers, &toClient.ciphers, &toServer.macs,
        &toClient.macs, &toServer.compressions, &toClient.compressions, &languages, &languages}) {
    message.GetString(*list);
    *list = MakePrintable(*list, list->length());  // logs show it
  }
  uint32_t reserved;
  message.GetBoolean(&kexPacketFollows);
  message.GetUInt32(&reserved);
}

}  // namespace SSH2
