/*
 * Builds and reads the pieces that a GSSAPI log-in exchanges, and fetches the context that a key
 * exchange may have left.
 */
#include "ssh/gssapi/GssapiLogin.h"

#include "Library/VUtils/text/ObjectIdentifier.h"

namespace SSH2 {

SSHPacket MakeMicData(const IPacketPump& pump, SSHPacket::Bytes requestStart) {
  SSHPacket data;
  // The session identifier comes first, with its length, so a MIC made for one session doesn't fit
  // another.
  data.PutString(pump.GetSessionId());
  data.PutBytes(requestStart);
  return data;
}

VString DecodeMechanism(SSHPacket::Bytes oid) {
  constexpr uint8_t kDerTag = 6;
  // The test for empty comes first, so oid[0] is read only if it exists. A bare Kerberos
  // identifier starts with 42, for 1.2, and not with the tag.
  return VOidToText(oid.data(), oid.size(), /*withHeader=*/!oid.empty() && oid[0] == kDerTag);
}

void SendGssapiToken(IPacketPump& pump, SSHPacket::Bytes token, GssapiLoginMessage number) {
  if (token.empty()) return;
  pump.Trace(kLevelEvents, L"SENT : USERAUTH_GSSAPI_TOKEN [%1!u! bytes]", token.size());
  const SSHPacketPointer packet = SSHPacket::Message(number, /*sensitive=*/true);
  packet->PutString(token);
  pump.SendPacket(packet);
}

GssapiContextPointer GetKexGssapiContext(IPacketPump& pump) {
  return GssapiContextPointer::Retain(
      dynamic_cast<VGssapiUserContext*>(pump.GetTransport().GetKexGssapiContext()));
}

}  // namespace SSH2
