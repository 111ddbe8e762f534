#include "server/tervoxd/auth/gssapi/GssapiAuthenticator.h"

#include <algorithm>

#include "server/tervoxd/auth/AuthenticatorRegistry.h"
#include "server/tervoxd/auth/gssapi/GssapiLoginMessages.h"
#include "server/tervoxd/auth/gssapi/KerberosLogin.h"
#include "ssh/gssapi/OwnHostName.h"

using SSH2::SSHPacket;

static constexpr const char* kMethods[] = {SSH2::kGssapiKeyex, SSH2::kGssapiWithMic,
                                           SSH2::kGssapiWithoutMic};

// An empty list leaves the methods to sub-configurations, which may allow these three.
static bool IsGssapiWanted() {
  const auto config = GetServerConfig();
  const VStringArray& allowed = config->AuthenticationsAllowed.GetValue();
  return allowed.IsEmpty() || std::ranges::any_of(kMethods, [&](const char* method) {
           return allowed.Find(VUnicodeString(method).c_str()) != VStringArray::npos;
         });
}

static AuthenticatorPointer Create(IAuthenticationService& service, const char* method) {
  return MakeObject<GssapiAuthenticator>(service, method);
}

void RegisterGssapiAuthenticators() {
  const VReportMessageParams& status = GetGssapiLoadStatus();
  if (status == 0) {
    for (const char* const method : kMethods) RegisterAuthenticatorFactory(method, Create);
    SetupKerberos();
  } else if (IsGssapiWanted()) {
    Report(topic::kError, msg::GssapiUnavailable, status.GetSingleLineTextTrimmed());
  }
}

// ---- The request. ----

void GssapiAuthenticator::Authenticate(SSHPacket& request, IUser& user) {
  SSH2::IPacketPump& pump = service_.GetPacketPump();
  user_ = &user;
  micData_ = SSH2::MakeMicData(pump, request.GetView().first(request.GetReadPosition()));
  if (method_ != SSH2::kGssapiKeyex) return ChooseMechanism(request);

  context_ = SSH2::GetKexGssapiContext(pump);
  if (!context_) return Refuse(topic::kAuthentication, msg::KeyExchangeLeftNoContext);
  OnMic(request);
}

// Chooses the first of the client's mechanisms that the provider supports and with which users can
// log in.
void GssapiAuthenticator::ChooseMechanism(SSHPacket& request) {
  SSH2::IPacketPump& pump = service_.GetPacketPump();
  context_ = MakeObject<VGssapiUserContext>();
  std::vector<VString> supported;
  if (!context_->GetMechanisms(supported)) return Fail(context_->GetLastError());

  uint32_t count = 0;
  request.GetUInt32(&count);
  for (SSHPacket::Bytes oid; count > 0 && request.GetStringInPlace(&oid); --count) {
    const VString mechanism = SSH2::DecodeMechanism(oid);
    pump.Trace(SSH2::kLevelEvents, L"RECV : USERAUTH_GSSAPI_OID [%1!hs!]", mechanism);
    // Each mechanism is tried once: by repeating it, a client could fill the log.
    if (std::erase(supported, mechanism) == 0 || !IsForLogins(mechanism)) continue;

    context_->SetMechanism(mechanism);
    if (!AcquireServerCredentials()) return;
    const auto response = SSHPacket::Message(SSH2::SSH_MSG_USERAUTH_GSSAPI_RESPONSE);
    response->PutString(oid);
    return pump.SendPacket(response);
  }
  Refuse(topic::kAuthentication, msg::NoCommonMechanism);
}

bool GssapiAuthenticator::IsForLogins(const VString& mechanism) const {
  if (IsUsableKerberos(mechanism)) return true;
  Log(msg::MechanismNotMapped, mechanism);
  return false;
}

// False if the client has been refused.
bool GssapiAuthenticator::AcquireServerCredentials() {
  VString host;
  VReportMessageParams error;
  if (SSH2::ResolveOwnHostName(host, error)) {
    if (context_->AcquireCredentials(VUnicodeString("host@" + host).c_str(), gss::kAccept)) {
      LogForSession(GetSession(), topic::kDebug, msg::GssapiServiceName,
                    context_->GetCredentialName());
      return true;
    }
    error = context_->GetLastError();
  }
  Fail(error);
  return false;
}

// ---- The exchange. ----

bool GssapiAuthenticator::HandleMethodMessage(SSHPacket& packet) {
  switch (packet.GetMessageNumber()) {
    case SSH2::SSH_MSG_USERAUTH_GSSAPI_TOKEN:
    case SSH2::SSH_MSG_USERAUTH_GSSAPI_ERRTOK:
      OnToken(packet);
      return true;
    case SSH2::SSH_MSG_USERAUTH_GSSAPI_EXCHANGE_COMPLETE:
      OnExchangeComplete();
      return true;
    case SSH2::SSH_MSG_USERAUTH_GSSAPI_MIC:
      OnMic(packet);
      return true;
    default:
      return false;
  }
}

void GssapiAuthenticator::OnToken(SSHPacket& packet) {
  SSHPacket::Bytes token;
  packet.GetStringInPlace(&token);
  VGssapiUserContext::Token answer;
  SSH2::IPacketPump& pump = service_.GetPacketPump();
  if (context_->AcceptContext(token, answer)) return SSH2::SendGssapiToken(pump, answer);
  // The answer is sent as an error token. After a plain token that it can't use, a client would
  // begin its next method at once, and would take the FAILURE below for the answer to that method.
  SSH2::SendGssapiToken(pump, answer, SSH2::SSH_MSG_USERAUTH_GSSAPI_ERRTOK);
  Fail(context_->GetLastError());
}

void GssapiAuthenticator::OnMic(SSHPacket& packet) {
  SSHPacket::Bytes mic;
  packet.GetStringInPlace(&mic);
  if (!context_->VerifyMic(micData_.GetView(), mic)) return Fail(context_->GetLastError());
  Finish();
}

void GssapiAuthenticator::OnExchangeComplete() {
  const bool owesMic = method_ == SSH2::kGssapiWithMic && context_->HasIntegrity();
  if (owesMic) return Refuse(topic::kAuthentication, msg::GssapiMicMissing);
  Finish();
}

// ---- The verdict. ----

void GssapiAuthenticator::Finish() {
  if (!context_->IsComplete()) return Refuse(topic::kError, msg::GssapiExchangeIncomplete);
  LogForSession(GetSession(), topic::kDebug, msg::GssapiClientName, context_->GetPeerName());
  if (context_->HasDelegation())
    LogForSession(GetSession(), topic::kDebug, msg::GssapiDelegationEnabled);
  if (!context_->HasIntegrity()) return Refuse(topic::kError, msg::GssapiLacksIntegrity);

  if (!IsForLogins(context_->GetMechanism()) ||
      !AuthorizeWithKerberos(GetSession(), *user_, *context_)) {
    return Refuse();
  }
  service_.AuthenticationSucceeded(*this);
}

void GssapiAuthenticator::Fail(const VReportMessageParams& error) {
  Log(msg::GssapiCallFailed, error.GetSingleLineTextTrimmed());
  Refuse();
}

void GssapiAuthenticator::Refuse(int32_t topic, uint32_t reason) {
  LogForSession(GetSession(), topic, reason);
  Refuse();
}
