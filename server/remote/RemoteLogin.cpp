#include "server/remote/RemoteLogin.h"

#include <sys/socket.h>

#include <algorithm>

#include "Library/VUtils/net/VSelectSocket.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/Tokenize.h"
#include "server/remote/RemoteMessages.h"
#include "server/remote/StoredCredentials.h"
#include "server/vfs/CompletionWaiter.h"
#include "ssh/client/ClientLogin.h"
#include "ssh/transport/LibrarySettings.h"

using namespace SSH2;

RemoteLogin::RemoteLogin(IRemoteLoginSink& owner, const VirtualRoot::Remote& settings,
                         std::shared_ptr<const KovelConfig> config, const RemoteRootLog& log)
    : owner_(VUnknownPointer<IRemoteLoginSink>::Retain(&owner)),
      settings_(settings),
      config_(std::move(config)),
      log_(log) {}

uint32_t RemoteLogin::QueryInterface(const InterfaceId& id, void** out) {
  if (id != IDiffieHellmanGroupExchange::kInterfaceId) return VUnknown::QueryInterface(id, out);
  *out = VUnknownPointer<IDiffieHellmanGroupExchange>::Retain(this).Detach();
  return 0;
}

// ---- Beginning and end. ----

void RemoteLogin::Connect(const VUnicodeString& product) {
  const VString name(config_->IdentProduct), version(config_->IdentVersion);
  if (name.IsEmpty() && version.IsEmpty()) {
    SetClientIdentification(VString(product).c_str(),
                            VString(VReplaceCharacters(GetLibraryVersionText(), L".")).c_str());
  } else {
    SetClientIdentification(name.c_str(), version.c_str());
  }
  SetAuthenticatorUI(*transport_, this);
  socket_ = MakeObject<VSelectSocket>(&GetRemoteLoop());
  transport_->Start(socket_.Get(), this, this);
}

void RemoteLogin::OnConnected() {
  if (const auto owner = owner_) owner->OnLoggedIn();
}

void RemoteLogin::Close(bool discardsRest) {
  owner_.Release();
  const linger atOnce = {.l_onoff = 1, .l_linger = 0};
  if (discardsRest && socket_) socket_->SetOption(SO_LINGER, &atOnce, sizeof atOnce, SOL_SOCKET);
  transport_->Close(/*force=*/true);
}

void RemoteLogin::OnClosed(const IReportMessageParams& error, CloseInitiator, uint32_t,
                           const VConfigFixupOffer*) {
  if (const auto owner = std::move(owner_)) owner->OnTransportClosed(error.GetImplementation());
}

void RemoteLogin::OnReportMessage(const IReportMessageParams& message, int, uint32_t flags) {
  if (owner_) log_.Trace(message, flags);
}

// ---- The transport's questions. ----

bool RemoteLogin::GetRemoteAddress(VString* host, uint16_t* port) {
  if (host) *host = VUnicodeToUTF8(settings_.host);
  if (port) *port = settings_.port;
  return true;
}

// The configured compressions, but with "none" first: zlib is far slower than a connection between
// two servers. The SSH client's order decides, and this daemon is the client.
AlgorithmLists RemoteLogin::GetAlgorithmLists() {
  VArray<VString> compressions;
  VSplitString(VString(config_->Compressions).c_str(), compressions, ',');
  std::stable_partition(compressions.begin(), compressions.end(),
                        [](const VString& name) { return name == "none"; });
  return {VString(settings_.ciphers), VString(settings_.macs), VJoinStrings(compressions, ","),
          config_->CompressionLevel};
}

IDeferredProcedureDispatcher* RemoteLogin::GetLookupDispatcher() {
  return &GetRemoteLoop();
}

void RemoteLogin::GetGroupSizes(int32_t* minimum, int32_t* preferred) {
  *minimum = settings_.minimumGroupSize != 0 ? settings_.minimumGroupSize : 2048;
  *preferred = settings_.preferredGroupSize != 0 ? settings_.preferredGroupSize : 3072;
}

// ---- The log-in's questions. ----

void RemoteLogin::OnAuthenticationStarted(IAuthenticator* service) {
  service->Begin(settings_.username.c_str());
}

VUnknownPointer<IMethodUI> RemoteLogin::CreateMethodUI(const VString& method) {
  return CreateStoredCredentials(method, settings_);
}

VUnknownPointer<IHostKeyUI> RemoteLogin::CreateHostKeyUI() {
  return VUnknownPointer<IHostKeyUI>::Retain(this);
}

void RemoteLogin::VerifyHostKey(const HostKeyDoubt& doubt, const PublicKey&,
                                IHostKeyDecision* decision) {
  if (owner_) {
    log_.Log(topic::kError, doubt.isNewHost ? msg::RemoteHostKeyUnknown : msg::RemoteHostKeyChanged,
             GetHostKeyDatabasePath().c_str());
  }
  decision->RejectHostKey();
}
