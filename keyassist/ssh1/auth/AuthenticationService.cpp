#include "keyassist/ssh1/auth/AuthenticationService.h"

#include <algorithm>

#include "Library/VUtils/text/Tokenize.h"
#include "keyassist/ssh1/auth/AuthenticatorGssapi.h"
#include "keyassist/ssh1/auth/AuthenticatorPassword.h"
#include "keyassist/ssh1/auth/AuthenticatorRSA.h"
#include "keyassist/ssh1/auth/AuthenticatorTIS.h"
#include "keyassist/ssh1/connection/ConnectionService.h"
#include "keyassist/ssh1/transport/MaskNames.h"
#include "ssh/client/ClientMessages.h"

namespace SSH1 {

using namespace SSH2;

namespace {

template <class Method>
VUnknownPointer<Authenticator> Create(AuthenticationService& service, IMethodUI* methodUI) {
  if (auto* ui = dynamic_cast<typename Method::UI*>(methodUI)) {
    return MakeObject<Method>(service, *ui);
  }
  return {};
}

constexpr struct MethodFactory {
  std::string_view name;  // as in IAuthenticatorUI::GetAuthenticationMethods
  VUnknownPointer<Authenticator> (*create)(AuthenticationService& service, IMethodUI* methodUI);
} kMethods[] = {
    {"password", Create<AuthenticatorPassword>},
    {"publickey", Create<AuthenticatorRSA>},
    {"tis-firewall", Create<AuthenticatorTIS>},
    {"gssapi", Create<AuthenticatorGssapi>},
};

constexpr const char* kTracedMethods[] = {
    nullptr,      "rhosts",       "publickey",  "password",   "rhosts RSA", "tis-firewall",
    "Kerberos",   "Kerberos-TGT", "Reserved_1", "Reserved_2", "Reserved_3", "Reserved_4",
    "Reserved_5", "Reserved_6",   "Reserved_7", "Reserved_8"};

}  // namespace

AuthenticationService::AuthenticationService(IPacketPump& pump, IAuthenticatorUI& ui)
    : transport_(TransportPointer::Retain(&pump.GetTransport())),
      pump_(pump),
      ui_(VUnknownPointer<IAuthenticatorUI>::Retain(&ui)) {}

AuthenticationService::~AuthenticationService() = default;

void AuthenticationService::Start() {
  ReadMethods();
  VUnknownPointer(ui_)->OnAuthenticationStarted(this);
}

void AuthenticationService::Begin(const wchar_t* user) {
  if (!ui_) return;
  pump_.Trace(kLevelEvents, L"SEND: SSH_MSG_USER");
  pump_.Trace(kLevelEvents, L"Server supports authentication methods: %1!hs!",
              JoinMaskNames(pump_.GetAuthenticationMask(), kTracedMethods));
  const SSHPacketPointer request = SSHPacket::Message(SSH_CMSG_USER);
  request->PutUTF8String(user, &pump_);
  pump_.SendPacket(request);
}

bool AuthenticationService::OnPacket(SSHPacket& packet) {
  const auto method = method_;
  switch (packet.GetMessageNumber()) {
    case SSH_SMSG_SUCCESS:
      OnSuccess();
      return true;
    case SSH_SMSG_FAILURE:
      pump_.Trace(kLevelEvents, L"RECV: User authentication failure");
      if (method) {
        method->OnFailure();
      } else {
        TryNextMethod();
      }
      return true;
    default:
      return method && method->OnPacket(packet);
  }
}

void AuthenticationService::OnSuccess() {
  pump_.Trace(kLevelEvents, L"RECV: User authentication success");
  const auto ui = std::move(ui_);
  if (!ui) return;
  if (const auto method = DropMethod()) {
    method->GetUI().OnFinished();
    ui->OnAuthenticated();
  }
  pump_.SetService(MakeObject<ConnectionService>(pump_).Get());
}

void AuthenticationService::OnTransportClosed(const IReportMessageParams&) {
  const auto ui = std::move(ui_);
  if (const auto method = DropMethod()) method->GetUI().OnTransportClosed();
  if (ui) ui->OnTransportClosed();
}

// ---- The methods. ----

void AuthenticationService::ReadMethods() {
  VArray<VString> names;
  VSplitString(ui_->GetAuthenticationMethods().c_str(), names, ',');
  untried_.assign(names.begin(), names.end());
}

void AuthenticationService::TryNextMethod() {
  const Self self = Self::Retain(this);
  DropMethod();
  while (ui_ && !untried_.empty()) {
    const VString name = untried_.front();
    untried_.pop_front();
    const auto* factory = std::ranges::find(kMethods, std::string_view(name), &MethodFactory::name);
    if (factory == std::end(kMethods)) continue;
    method_ = factory->create(*this, ui_->CreateMethodUI(name).Get());
    if (const auto method = method_) return method->Start();
  }
  Cancel();
}

void AuthenticationService::NextMethod() {
  if (method_) {
    TryNextMethod();
  } else {
    Cancel();
  }
}

void AuthenticationService::RestartMethods() {
  if (!ui_) return;
  ReadMethods();
  TryNextMethod();
}

void AuthenticationService::Cancel() {
  if (!ui_) return;
  const Self self = Self::Retain(this);
  DropMethod();
  pump_.Disconnect(DisconnectReason::NoMoreAuthMethods,
                   VReportMessageParams(msg::NoLoginMethodLeft));
}

VUnknownPointer<Authenticator> AuthenticationService::DropMethod() {
  auto method = std::move(method_);
  if (method) method->OnDropped();
  return method;
}

}  // namespace SSH1
