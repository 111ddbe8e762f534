#include "keyassist/Connection.h"

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/system/Console.h"
#include "keyassist/GssapiUI.h"
#include "keyassist/HostKeyUI.h"
#include "keyassist/KeyassistMessages.h"
#include "keyassist/KeyboardInteractiveUI.h"
#include "keyassist/PasswordUI.h"
#include "keyassist/PublicKeyUI.h"
#include "keyassist/proxy/ProxySelection.h"
#include "keyassist/proxy/VProxyCommandSocket.h"
#include "keyassist/ssh1/ClientTransport.h"
#include "ssh/client/ClientLogin.h"
#include "ssh/packet/SshMessages.h"

using namespace SSH2;

// How long a server may take to greet, and for each later answer: it may be waiting for the user to
// confirm the log-in on another device.
static constexpr std::chrono::seconds kPatienceAtFirst{20}, kPatience{120};

Connection::Connection(KeyassistUnix& application, IConnectionSink& owner)
    : application_(application),
      commandLine_(application.GetCommandLine()),
      owner_(&owner),
      transport_(commandLine_.protocol == CommandLine::Protocol::SSH1 ? CreateSSH1ClientTransport()
                                                                      : CreateClientTransport()) {
  transport_->SetWriteBufferSize(commandLine_.writeBufferSize);
  transport_->SetWriteBufferCount(commandLine_.writeBufferCount);
  transport_->SetReadBufferSize(commandLine_.readBufferSize);
  transport_->SetReadBufferCount(commandLine_.readBufferCount);
}

uint32_t Connection::QueryInterface(const InterfaceId& id, void** out) {
  if (id != IDiffieHellmanGroupExchange::kInterfaceId) return VUnknown::QueryInterface(id, out);
  AddRef();
  *out = static_cast<IDiffieHellmanGroupExchange*>(this);
  return 0;
}

// ---- Beginning and end. ----

void Connection::Connect() {
  socket_ = CreateProxySocket(commandLine_.proxy, application_.CreateSelectSocket(),
                              application_.GetDispatcher());
  SetAuthenticatorUI(*transport_, this);
  transport_->Start(socket_.Get(), this, this);
}

void Connection::OnConnected() {
  OnAnswer();
  if (owner_) owner_->OnConnected(transport_->GetPacketPump());
}

void Connection::Close() {
  owner_ = nullptr;
  transport_->Close(/*force=*/true);
}

void Connection::End(const VReportMessageParams& reason) {
  if (IConnectionSink* owner = std::exchange(owner_, nullptr)) owner->OnConnectionClosed(reason);
}

// The server gave no reason. The proxy command may be at fault, or the name of the server or proxy.
void Connection::Lose(const VReportMessageParams& symptom) {
  const auto* command = dynamic_cast<VProxyCommandSocket*>(socket_.Get());
  if (command) return End(command->Explain(symptom));
  VString identification;
  if (transport_->GetRemoteIdentification(identification)) return End(symptom);
  const bool isDirect = commandLine_.proxy.kind.IsEmpty();
  End(VReportMessageParams(isDirect ? msg::ServerNotReached : msg::ServerNotReachedByProxy)
          .With(symptom.GetTextTrimmed())
          .With(commandLine_.host)
          .With(commandLine_.proxy.host));
}

void Connection::OnClosed(const IReportMessageParams& error, CloseInitiator initiator, uint32_t,
                          const VConfigFixupOffer*) {
  const VReportMessageParams& reason = error.GetImplementation();
  if (reason == 0) return Lose(VReportMessageParams(msg::ConnectionClosed));
  if (initiator == CloseInitiator::Nobody) return Lose(reason);
  if (reason == msg::NoCommonAlgorithms || reason == msg::AuthenticationCanceled) {
    return End(reason);
  }
  const bool isByServer = initiator == CloseInitiator::Peer;
  VUnicodeString text = reason.GetText();
  text.TrimRight();
  End(VReportMessageParams(isByServer ? msg::ServerDisconnected : msg::DisconnectingFromServer)
          .With(text));
}

void Connection::OnTick(std::chrono::nanoseconds waited) {
  waited_ += waited;
  VString identification;
  if (!isIdentified_ && transport_->GetRemoteIdentification(identification)) {
    isIdentified_ = true;
    OnAnswer();
  }
  const auto patience = isIdentified_ ? kPatience : kPatienceAtFirst;
  if (waited_ < patience) return;
  Lose(VReportMessageParams(msg::ServerSilent).With(std::to_string(patience.count())));
}

void Connection::OnReportMessage(const IReportMessageParams& message, int, uint32_t flags) {
  static constexpr uint32_t kLabels[] = {msg::TraceFromRemote, msg::TraceToRemote, msg::TraceLocal};
  constexpr uint32_t kKindBits = 0xF;
  const uint32_t kind = flags & kKindBits;
  if (kind >= kTraceError) return ReportMessage(topic::kError, message);
  if (commandLine_.traceLevel <= 0 && !(flags & kAlwaysDisplay)) return;
  VUnicodeString text = message.GetText();
  text.TrimRight();
  Report(topic::kError, kLabels[kind], text);
}

// ---- The transport's questions. ----

bool Connection::GetRemoteAddress(VString* host, uint16_t* port) {
  if (host) *host = commandLine_.host;
  if (port) *port = commandLine_.port;
  return true;
}

VUnicodeString Connection::GetHostKeyDatabasePath() {
  const SSHGlobalConfig& config = application_.GetConfig();
  return config.commonHostKeyDatabase + L";" + config.hostKeyDatabase;
}

AlgorithmLists Connection::GetAlgorithmLists() {
  const char* compressions =
      commandLine_.compressionLevel != 0 ? "zlib@openssh.com,zlib,none" : "none";
  return {commandLine_.ciphers, commandLine_.macs, compressions, commandLine_.compressionLevel};
}

void Connection::GetGroupSizes(int32_t* minimum, int32_t* preferred) {
  *minimum = 1024;
  *preferred = 2048;
}

void Connection::OnPrimeSize(uint32_t bits) {
  transport_->GetPacketPump().Trace(kLevelEvents, L"RECV : DH Prime is %1!u! bits", bits);
}

// ---- The log-in's questions. ----

VString Connection::GetAuthenticationMethods() {
  if (commandLine_.protocol == CommandLine::Protocol::SSH2) return commandLine_.authMethods;
  if (!commandLine_.password.IsEmpty()) return "password";
  return commandLine_.identityFile.IsEmpty() ? "password,publickey" : "publickey";
}

void Connection::OnAuthenticationStarted(IAuthenticator* service) {
  service->Begin(commandLine_.user.c_str());
}

VUnknownPointer<IMethodUI> Connection::CreateMethodUI(const VString& method) {
  if (method == "password") return MakeObject<PasswordUI>(application_);
  if (method == "publickey") return MakeObject<PublicKeyUI>(application_);
  if (method == "keyboard-interactive") return MakeObject<KeyboardInteractiveUI>(application_);
  if (method == "gssapi") return MakeObject<GssapiUI>(application_);
  return {};
}

VUnknownPointer<IHostKeyUI> Connection::CreateHostKeyUI() {
  return MakeObject<HostKeyUI>(application_);
}

void Connection::DisplayBanner(const VUnicodeString& text) {
  VPrintStderr(L"%1!s!\n", text);
}
