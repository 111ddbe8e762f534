#pragma once

#include "Library/VUtils/gssapi/VGssapiUserContext.h"
#include "ssh/transport/IPacketPump.h"

// What both sides of a log-in with GSSAPI (RFC 4462, sections 3 and 4) agree on.
namespace SSH2 {

inline constexpr char kGssapiWithMic[] = "gssapi-with-mic";
inline constexpr char kGssapiKeyex[] = "gssapi-keyex";
inline constexpr char kGssapiWithoutMic[] = "gssapi";  // not bound to the session; deprecated

enum GssapiLoginMessage : uint8_t {
  SSH_MSG_USERAUTH_GSSAPI_RESPONSE = 60,
  SSH_MSG_USERAUTH_GSSAPI_TOKEN = 61,
  SSH_MSG_USERAUTH_GSSAPI_EXCHANGE_COMPLETE = 63,
  SSH_MSG_USERAUTH_GSSAPI_ERROR = 64,
  SSH_MSG_USERAUTH_GSSAPI_ERRTOK = 65,
  SSH_MSG_USERAUTH_GSSAPI_MIC = 66,
};

// What the MIC is made over. `requestStart` runs from the message number through the method's name.
SSHPacket MakeMicData(const IPacketPump& pump, SSHPacket::Bytes requestStart);

// A mechanism as dotted text; empty when it is malformed. Old peers leave out the DER header.
VString DecodeMechanism(SSHPacket::Bytes oid);

// An empty token isn't sent.
void SendGssapiToken(IPacketPump& pump, SSHPacket::Bytes token,
                     GssapiLoginMessage number = SSH_MSG_USERAUTH_GSSAPI_TOKEN);

// The context that the key exchange has left; null unless it was one of GSSAPI.
GssapiContextPointer GetKexGssapiContext(IPacketPump& pump);

}  // namespace SSH2
