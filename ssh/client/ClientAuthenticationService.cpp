#include "ssh/client/ClientAuthenticationService.h"

#include <algorithm>

#include "Library/VUtils/text/Tokenize.h"
#include "ssh/client/AuthenticatorGssapi.h"
#include "ssh/client/AuthenticatorKeyboardInteractive.h"
#include "ssh/client/AuthenticatorPassword.h"
#include "ssh/client/AuthenticatorPublicKey.h"
#include "ssh/client/ClientMessages.h"
#include "ssh/client/ServerText.h"
#include "ssh/connection/ConnectionService.h"
#include "ssh/packet/RemoteIdentification.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/packet/UserauthMessages.h"
#include "ssh/transport/KexNegotiation.h"

namespace SSH2 {

namespace {

using ServicePointer = VUnknownPointer<ClientAuthenticationService>;

template <class Method, class UI>
VUnknownPointer<Authenticator> Create(ClientAuthenticationService& service, IMethodUI& methodUI) {
  auto* ui = dynamic_cast<UI*>(&methodUI);
  if (!ui) return {};
  return MakeObject<Method>(service, ui);
}

struct MethodFactory {
  std::string_view name;  // in the owner's list
  VUnknownPointer<Authenticator> (*create)(ClientAuthenticationService& service,
                                           IMethodUI& methodUI);
};

constexpr MethodFactory kMethods[] = {
    {"password", Create<AuthenticatorPassword, IPasswordUI>},
    {"publickey", Create<AuthenticatorPublicKey, IPublicKeyUI>},
    {"keyboard-interactive", Create<AuthenticatorKeyboardInteractive, IKeyboardInteractiveUI>},
    {"gssapi", Create<AuthenticatorGssapi, IGssapiUI>},
};

bool IsOffered(const VString& serverMethods, const VString& name) {
  return HasAlgorithm(serverMethods, name) ||
         (name == "gssapi" && HasAlgorithm(serverMethods, kGssapiWithMic));
}

}  // namespace

ClientAuthenticationService::ClientAuthenticationService(IPacketPump& pump, IAuthenticatorUI* ui)
    : transport_(TransportPointer::Retain(&pump.GetTransport())),
      pump_(pump),
      ui_(VUnknownPointer<IAuthenticatorUI>::Retain(ui)) {}

ClientAuthenticationService::~ClientAuthenticationService() = default;

void ClientAuthenticationService::Start() {
  const auto ui = ui_;
  ui->OnAuthenticationStarted(this);
}

void ClientAuthenticationService::OnTransportClosed(const IReportMessageParams&) {
  const auto self = ServicePointer::Retain(this);
  const auto ui = std::move(ui_);
  const auto method = method_;
  DropMethod();
  if (method) method->GetUI().OnTransportClosed();
  if (ui) ui->OnTransportClosed();
}

bool ClientAuthenticationService::MayContinueWith(std::string_view method) const {
  return serverMethods_.IsEmpty() || HasAlgorithm(serverMethods_, method);
}

// ---- What the owner says. ----

void ClientAuthenticationService::Begin(const wchar_t* user) {
  if (!ui_) return;
  const auto self = ServicePointer::Retain(this);
  SSHPacketPointer request = MakeGssapiKeyexRequest(pump_, user);
  const char* const method = request ? kGssapiKeyex : "none";
  if (!request) {
    request = SSHPacket::Message(SSH_MSG_USERAUTH_REQUEST, /*sensitive=*/true);
    PutRequestStart(*request, user, method, &pump_);
  }
  pump_.SendPacket(request);
  pump_.Trace(kLevelEvents, L"SENT : USERAUTH_REQUEST [%1!hs!]", method);
  pump_.Trace(kLevelEvents, L"%1",
              VReportMessageParams(msg::AuthenticatingAsUser).With(user).GetSingleLineText());
}

void ClientAuthenticationService::NextMethod() {
  if (!method_) return Cancel();
  std::erase(*clientMethods_, methodName_);
  PickMethod();
}

void ClientAuthenticationService::RestartMethods() {
  clientMethods_.reset();
  PickMethod();
}

void ClientAuthenticationService::Cancel() {
  if (ui_) Disconnect(DisconnectReason::AuthCancelledByUser, msg::AuthenticationCanceled);
}

// Drops the method first: messages of the server that have already arrived must not prompt the user
// any more.
void ClientAuthenticationService::Disconnect(DisconnectReason reason, uint32_t message) {
  const auto self = ServicePointer::Retain(this);
  DropMethod();
  pump_.Disconnect(reason, VReportMessageParams(message));
}

// ---- What the server says. ----

bool ClientAuthenticationService::OnPacket(SSHPacket& packet) {
  if (!ui_) return false;
  const auto self = ServicePointer::Retain(this);
  switch (packet.GetMessageNumber()) {
    case SSH_MSG_USERAUTH_REQUEST:
      Disconnect(DisconnectReason::ProtocolError, msg::ServerAskedToLogIn);
      return true;
    case SSH_MSG_USERAUTH_FAILURE:
      OnFailure(packet);
      return true;
    case SSH_MSG_USERAUTH_SUCCESS:
      OnSuccess();
      return true;
    case SSH_MSG_USERAUTH_BANNER:
      OnBanner(packet);
      return true;
    default:
      const auto method = method_;
      return method && method->HandlePacket(packet);
  }
}

void ClientAuthenticationService::OnFailure(SSHPacket& packet) {
  bool isPartialSuccess;
  packet.GetString(serverMethods_);
  packet.GetBoolean(&isPartialSuccess);
  pump_.Trace(kLevelEvents, L"RECV : USERAUTH_FAILURE%1, continuations [%2!hs!]",
              isPartialSuccess ? L"<partial>" : L"", MakePrintable(serverMethods_));
  if (!isPartialSuccess) {
    const auto method = method_;
    return method ? method->OnFailure() : PickMethod();
  }

  // The server wants another method, or the same once more with a second key. So the one that
  // succeeded is tried again, but last.
  if (FinishMethod() && clientMethods_) {
    const auto done = std::ranges::find(*clientMethods_, methodName_);
    if (done != clientMethods_->end()) {
      std::rotate(clientMethods_->begin(), done + 1, clientMethods_->end());
    }
  }
  PickMethod();
}

void ClientAuthenticationService::OnSuccess() {
  pump_.Trace(kLevelEvents, L"RECV : AUTH_SUCCESS");
  const bool hadMethod = FinishMethod();
  const auto ui = std::move(ui_);
  if (!ui) return;
  if (hadMethod) ui->OnAuthenticated();
  if (usedSmartCard_) pump_.SetClientFlag();
  pump_.StartDelayedCompression();
  pump_.SetService(MakeObject<ConnectionService>(pump_).Get());
}

void ClientAuthenticationService::OnBanner(SSHPacket& packet) {
  pump_.Trace(kLevelEvents, L"RECV : SSH_MSG_USERAUTH_BANNER");
  const VUnicodeString text = ReadServerText(packet);
  VString language;
  packet.GetString(language);
  const auto ui = ui_;
  if (!text.IsEmpty()) ui->DisplayBanner(text);
}

// ---- The methods. ----

void ClientAuthenticationService::PickMethod() {
  const auto self = ServicePointer::Retain(this);
  const auto ui = ui_;
  if (!ui) return;
  DropMethod();
  if (!clientMethods_) {
    VArray<VString> names;
    VSplitString(ui->GetAuthenticationMethods().c_str(), names, ',');
    clientMethods_.emplace(names.begin(), names.end());
  }
  for (const VString& name : std::vector(*clientMethods_)) {
    if (name.IsEmpty() || !IsOffered(serverMethods_, name)) continue;
    if (const auto methodUI = ui->CreateMethodUI(name)) return StartMethod(name, *methodUI);
  }
  Disconnect(DisconnectReason::NoMoreAuthMethods, msg::NoLoginMethodLeft);
}

void ClientAuthenticationService::StartMethod(const VString& name, IMethodUI& methodUI) {
  const auto* factory = std::ranges::find(kMethods, std::string_view(name), &MethodFactory::name);
  if (factory != std::end(kMethods)) method_ = factory->create(*this, methodUI);
  const auto method = method_;
  if (!method) return Disconnect(DisconnectReason::ByApplication, msg::LoginMethodUnknown);
  methodName_ = name;
  method->Start();
}

// False when the server was content without any.
bool ClientAuthenticationService::FinishMethod() {
  const auto method = method_;
  if (!method) return false;
  usedSmartCard_ = usedSmartCard_ || method->UsedSmartCard();
  DropMethod();
  method->OnFinished();
  method->GetUI().OnFinished();
  return true;
}

void ClientAuthenticationService::DropMethod() {
  if (const auto method = std::move(method_)) method->OnDropped();
}

}  // namespace SSH2
