/*
 * Logs in by GSSAPI. Start builds a context and a first token for the mechanisms that can be used,
 * Begin offers them in one request, and the server's response picks one. Tokens then pass to and
 * fro until the context is complete, when Finish closes the exchange. candidates_ must be filled
 * before Begin and is emptied by the response, while micData_ is kept from the request until
 * Finish. A free function builds the single request that follows a GSSAPI key exchange.
 */
#include "ssh/client/AuthenticatorGssapi.h"

#include <algorithm>

#include "Library/VUtils/text/ObjectIdentifier.h"
#include "ssh/client/ClientMessages.h"
#include "ssh/gssapi/GssapiClient.h"
#include "ssh/packet/UserauthMessages.h"
#include "ssh/transport/KexNegotiation.h"

namespace SSH2 {

// Gives the end of the list if no candidate has the mechanism. As a template it serves both the
// member list and the const copy in OnResponse.
template <class Candidates>
static auto FindMechanism(Candidates& candidates, const VString& mechanism) {
  return std::ranges::find(candidates, mechanism,
                           [](auto& candidate) { return candidate.context->GetMechanism(); });
}

static const wchar_t* Describe(GssapiDelegation delegation) {
  if (delegation == GssapiDelegation::None) return L"Not requesting any delegation";
  return delegation == GssapiDelegation::Limited ? L"Requesting limited delegation"
                                                 : L"Requesting full delegation";
}

// ---- The request. ----

void AuthenticatorGssapi::Start() {
  // Settles for the whole attempt which of the two methods is used. If the server lists just the
  // older one, the UI has to agree to it.
  hasMic_ = HasAlgorithm(GetService().GetServerMethodList(), kGssapiWithMic);
  if (!hasMic_ && !ui_->AllowGssapiWithoutMic()) {
    return ui_->OnFailed(VReportMessageParams(msg::ServerTakesOnlyDeprecatedGssapi), this);
  }
  const auto pattern = ui_->GetServicePrincipalName();
  // A missing name cancels through the service, whereas running out of mechanisms below moves on
  // to the next method.
  if (!pattern) return Cancel();
  // Start can run twice, so nothing is added to candidates_ before the name is known.
  const auto target = MakeTargetName(*pattern, GetPacketPump(), this);
  if (!target) return;  // OnResolved starts again
  GetPacketPump().Trace(kLevelEvents, L"GSS SPN : %1", *target);

  VGssapiUserContext provider;
  std::vector<VString> mechanisms;
  if (!provider.GetMechanisms(mechanisms)) return ui_->OnFailed(provider.GetLastError(), this);
  for (const VString& mechanism : mechanisms) TryMechanism(mechanism, *target);
  if (!candidates_.empty()) return ui_->OnReady(this);
  GetPacketPump().Trace(kLevelEvents, L"GSS : All available mechanisms failed.");
  NextMethod();
}

// The result isn't read here; Start asks for the target name again.
void AuthenticatorGssapi::OnResolved(void*, const IReportMessageParams*,
                                     const HostnameResolution*) {
  if (IsCurrent()) Start();
}

void AuthenticatorGssapi::TryMechanism(const VString& mechanism, const VUnicodeString& target) {
  // RFC 4462 rules out SPNEGO here, since SSH negotiates the mechanism itself.
  if (mechanism == kSpnegoMechanism) return;
  // A mechanism that the provider lists twice is offered once.
  if (FindMechanism(candidates_, mechanism) != candidates_.end()) return;
  Candidate candidate = {MakeObject<VGssapiUserContext>(), {}};
  VGssapiUserContext& context = *candidate.context;
  VReportMessageParams failure;
  // The first token is made before anything is sent, so that the server can't pick a mechanism
  // that fails at its first step. Either failure is traced and leaves the candidate out, without
  // ending the attempt.
  if (!PrepareClientContext(context, mechanism, target, ui_->GetDelegation())) {
    failure = context.GetLastError();
    TraceMechanism(mechanism, L"No credentials could be acquired.");
  } else if (failure = MakeFirstToken(context, target, candidate.firstToken); failure != 0) {
    TraceMechanism(mechanism, L"Authentication could not be started.");
  } else {
    TraceMechanism(mechanism, L"This mechanism might work.");
    return candidates_.push_back(std::move(candidate));
  }
  TraceMechanism(mechanism, failure.GetSingleLineTextTrimmed());
}

void AuthenticatorGssapi::TraceMechanism(const VString& mechanism, const wchar_t* text) const {
  GetPacketPump().Trace(kLevelEvents, L"[GSS/%1!hs!] : %2", mechanism, text);
}

void AuthenticatorGssapi::Begin(const wchar_t* user) {
  if (!IsCurrent()) return;
  IPacketPump& pump = GetPacketPump();
  const char* const method = hasMic_ ? kGssapiWithMic : kGssapiWithoutMic;
  const SSHPacketPointer request = SSHPacket::Message(SSH_MSG_USERAUTH_REQUEST, /*sensitive=*/true);
  PutRequestStart(*request, user, method, &pump);
  // The MIC covers the request up to the method name, so its data must be taken before the
  // mechanisms are appended.
  micData_ = MakeMicData(pump, request->GetView());
  request->PutUInt32(static_cast<uint32_t>(candidates_.size()));
  for (const Candidate& candidate : candidates_) {
    // The OID goes with its DER tag and length or without them, depending on what the pump reports
    // of the peer.
    request->PutString(VOidFromText(candidate.context->GetMechanism().c_str(),
                                    /*withHeader=*/pump.EncodesGssapiOidCorrectly()));
  }
  pump.SendPacket(request);
  pump.Trace(kLevelEvents, L"SENT : USERAUTH_REQUEST [%1!hs!]", method);
}

// ---- The exchange. ----

bool AuthenticatorGssapi::HandlePacket(SSHPacket& packet) {
  switch (packet.GetMessageNumber()) {
    case SSH_MSG_USERAUTH_GSSAPI_RESPONSE:
      OnResponse(packet);
      return true;
    case SSH_MSG_USERAUTH_GSSAPI_TOKEN:
    case SSH_MSG_USERAUTH_GSSAPI_ERRTOK:
      OnToken(packet);
      return true;
    case SSH_MSG_USERAUTH_GSSAPI_ERROR:
      // This message only informs, by RFC 4462; the outcome comes in another one, so the content
      // is skipped unread.
      packet.Skip(packet.GetRemaining());
      return true;
    default:
      return false;
  }
}

void AuthenticatorGssapi::OnResponse(SSHPacket& packet) {
  SSHPacket::Bytes oid;
  packet.GetStringInPlace(&oid);
  // Emptying the member means that a second response finds no match and fails. The contexts that
  // weren't chosen go when this function returns.
  const std::vector<Candidate> offered = std::exchange(candidates_, {});
  const auto chosen = FindMechanism(offered, DecodeMechanism(oid));
  if (chosen == offered.end()) {
    return ui_->OnFailed(VReportMessageParams(msg::ServerChoseOtherMechanism), this);
  }
  context_ = chosen->context;
  TraceMechanism(context_->GetMechanism(), L"Using this mechanism.");
  GetPacketPump().Trace(kLevelEvents, L"GSS  : %1", Describe(ui_->GetDelegation()));
  SendGssapiToken(GetPacketPump(), chosen->firstToken);
  // A mechanism that needs a single token is complete already, and no token from the server need
  // follow.
  if (context_->IsComplete()) Finish();
}

void AuthenticatorGssapi::OnToken(SSHPacket& packet) {
  // A token makes no sense before the server has chosen a mechanism.
  if (!context_) throw SSHPacketError();
  SSHPacket::Bytes token;
  packet.GetStringInPlace(&token);
  VGssapiUserContext::Token answer;
  const bool succeeded = context_->InitializeContext(token, answer);
  // Were the next method begun now, it would take the coming FAILURE for its own.
  if (!succeeded && packet.GetMessageNumber() == SSH_MSG_USERAUTH_GSSAPI_ERRTOK) {
    serverError_ = context_->GetLastError();
    return;
  }
  // The answer is passed on even after a failed step, since GSSAPI can yield a token for the peer
  // along with an error.
  SendGssapiToken(GetPacketPump(), answer);
  if (!succeeded) return ui_->OnFailed(context_->GetLastError(), this);
  if (context_->IsComplete()) Finish();
}

// Runs once the context is complete, and sends the last message of the exchange.
void AuthenticatorGssapi::Finish() {
  IPacketPump& pump = GetPacketPump();
  pump.Trace(
      kLevelEvents, L"GSS  : The delegation request %1.",
      context_->HasDelegation() ? L"succeeded" : L"failed, credentials will not be forwardable");
  // A context without integrity can't make a MIC, so even "gssapi-with-mic" then ends with the
  // plain message, as RFC 4462 lays down.
  if (!hasMic_ || !context_->HasIntegrity()) {
    pump.SendPacket(SSHPacket::Message(SSH_MSG_USERAUTH_GSSAPI_EXCHANGE_COMPLETE));
    return pump.Trace(kLevelEvents, L"SENT : SSH_MSG_USERAUTH_GSSAPI_EXCHANGE_COMPLETE");
  }
  VGssapiUserContext::Token mic;
  if (!context_->GetMic(micData_.GetView(), mic)) {
    return ui_->OnFailed(context_->GetLastError(), this);
  }
  const SSHPacketPointer packet = SSHPacket::Message(SSH_MSG_USERAUTH_GSSAPI_MIC);
  packet->PutString(mic);
  pump.SendPacket(packet);
  pump.Trace(kLevelEvents, L"SENT : SSH_MSG_USERAUTH_GSSAPI_MIC");
}

// The text from an error token says more than the general message, so it's preferred if there was
// one.
void AuthenticatorGssapi::OnFailure() {
  ui_->OnFailed(serverError_ != 0 ? serverError_ : VReportMessageParams(msg::GssapiLoginFailed),
                this);
}

// ---- After a GSSAPI key exchange. ----

SSHPacketPointer MakeGssapiKeyexRequest(IPacketPump& pump, const wchar_t* user) {
  const GssapiContextPointer context = GetKexGssapiContext(pump);
  if (!context) return {};
  const SSHPacketPointer request = SSHPacket::Message(SSH_MSG_USERAUTH_REQUEST, /*sensitive=*/true);
  PutRequestStart(*request, user, kGssapiKeyex, &pump);
  VGssapiUserContext::Token mic;
  // The MIC is computed over the request as it stands and then appended to it, so the order
  // matters. The result is null if the MIC can't be made, too.
  if (!context->GetMic(MakeMicData(pump, request->GetView()).GetView(), mic)) return {};
  request->PutString(mic);
  return request;
}

}  // namespace SSH2
