/*
 * Carries questions from the server to the UI and the answers back. Begin sends the request; after
 * that each INFO_REQUEST becomes a set of prompts, and SendResponses answers it, round after round
 * until the server accepts or refuses. One answer can be remembered in answer_, which is told of
 * the outcome at the end.
 */
#include "ssh/client/AuthenticatorKeyboardInteractive.h"

#include "ssh/client/ClientMessages.h"
#include "ssh/packet/UserauthMessages.h"

namespace SSH2 {

// Bad text throws, so that a request isn't shown in part.
static VUnicodeString ReadText(SSHPacket& packet) {
  VUnicodeString text;
  if (!packet.GetUTF8String(text, /*sanitize=*/true)) throw SSHPacketError();
  return text;
}

static InteractiveRequest ReadRequest(SSHPacket& packet) {
  InteractiveRequest request;
  request.name = ReadText(packet);
  request.instruction = ReadText(packet);
  // Read just to get past it to the prompts.
  VString language;
  packet.GetString(language);
  uint32_t count;
  // RFC 4256 allows a count of zero; such a request is still shown and still needs a response,
  // with a count of zero.
  for (packet.GetUInt32(&count); count > 0; --count) {
    InteractiveRequest::Prompt prompt{ReadText(packet)};
    packet.GetBoolean(&prompt.echo);
    request.prompts.push_back(prompt);
  }
  return request;
}

// Sends nothing yet: the request waits for Begin, which brings the user name.
void AuthenticatorKeyboardInteractive::Start() {
  ui_->OnStatus(VReportMessageParams(), this);
}

void AuthenticatorKeyboardInteractive::Begin(const wchar_t* user) {
  if (!IsCurrent()) return;
  const SSHPacketPointer request = SSHPacket::Message(SSH_MSG_USERAUTH_REQUEST, /*sensitive=*/true);
  PutRequestStart(*request, user, "keyboard-interactive", nullptr);
  request->PutString("en-US");
  request->PutString("");  // submethods
  GetPacketPump().SendPacket(request);
  GetPacketPump().Trace(kLevelEvents, L"SENT : USERAUTH_REQUEST [keyboard-interactive]");
}

bool AuthenticatorKeyboardInteractive::HandlePacket(SSHPacket& packet) {
  if (packet.GetMessageNumber() != SSH_MSG_USERAUTH_INFO_REQUEST) return false;
  GetPacketPump().Trace(kLevelEvents,
                        L"RECV : SSH_MSG_USERAUTH_INFO_REQUEST[keyboard-interactive]");
  ui_->ShowPrompts(ReadRequest(packet), this);
  return true;
}

// Responses must come in the order of the prompts, one for each, as the server matches them by
// position. An empty list sends a count of 0.
void AuthenticatorKeyboardInteractive::SendResponses(const std::vector<VUnicodeString>& responses) {
  if (!IsCurrent()) return;
  const SSHPacketPointer packet =
      SSHPacket::Message(SSH_MSG_USERAUTH_INFO_RESPONSE, /*sensitive=*/true);
  packet->PutUInt32(static_cast<uint32_t>(responses.size()));
  for (const VUnicodeString& response : responses) packet->PutUTF8String(response.c_str());
  GetPacketPump().SendPacket(packet);
  GetPacketPump().Trace(kLevelEvents,
                        L"SENT : SSH_MSG_USERAUTH_INFO_RESPONSE[keyboard-interactive]");
}

bool AuthenticatorKeyboardInteractive::LookupCachedAnswer(const wchar_t* host, const wchar_t* user,
                                                          VUnicodeString& answer) {
  // Host and user stay set even if nothing is found, so that SetAnswerToCache need supply only the
  // secret.
  answer_.host = host;
  answer_.user = user;
  if (!answer_.Lookup()) return false;
  answer = answer_.secret;
  return true;
}

void AuthenticatorKeyboardInteractive::OnFailure() {
  // Comes before the UI is told, since the UI may then look up the cached answer again.
  answer_.OnRefused();
  ui_->OnStatus(VReportMessageParams(msg::InteractiveLoginFailed), this);
}

void AuthenticatorKeyboardInteractive::OnFinished() {
  if (ui_->UseCache()) answer_.OnAccepted();
}

}  // namespace SSH2
