/*
 * Logs the user in with a single question. Start asks the server for a challenge, OnPacket shows
 * it as one prompt without echo, and SendResponses returns what the user typed.
 */
#include "keyassist/ssh1/auth/AuthenticatorTIS.h"

#include "ssh/client/ServerText.h"

namespace SSH1 {

void AuthenticatorTIS::Start() {
  Trace(L"SEND: SSH_MSG_AUTH_TIS");
  Send(SSHPacket::Message(SSH_CMSG_AUTH_TIS));
}

bool AuthenticatorTIS::OnPacket(SSHPacket& packet) {
  if (packet.GetMessageNumber() != SSH_SMSG_AUTH_TIS_CHALLENGE) return false;
  Trace(L"RECV: TIS authentication challenge");
  const SSH2::SSHPacketNoThrowScope noThrow(packet);
  VString challenge;
  if (!packet.GetString(challenge)) {
    Trace(L"Parse_auth_tis_challenge : SSH1 Packet error: ppkt->Get_string() failed.");
    return false;
  }
  GetUI().ShowPrompts({L"TIS", L"", {{SSH2::DecodeServerText(challenge), /*echo=*/false}}}, this);
  return true;
}

void AuthenticatorTIS::SendResponses(const std::vector<VUnicodeString>& responses) {
  const auto packet = SSHPacket::Message(SSH_CMSG_AUTH_TIS_RESPONSE, /*sensitive=*/true);
  // With no responses an empty string is sent, so the server gets an answer even then; entries
  // after the first are ignored.
  packet->PutUTF8String(responses.empty() ? L"" : responses[0].c_str(), &GetPacketPump());
  Trace(L"SEND: TIS authentication response");
  Send(packet);
}

}  // namespace SSH1
