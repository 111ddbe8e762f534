#pragma once

#include "config/KovelConfig.h"
#include "server/remote/RemoteRootLog.h"
#include "ssh/client/IAuthenticatorUI.h"
#include "ssh/kex/IDiffieHellmanGroupExchange.h"
#include "ssh/transport/IPacketPump.h"

class IRemoteLoginSink : public IUnknown {
 public:
  virtual void OnLoggedIn() = 0;
  virtual void OnTransportClosed(const VReportMessageParams& reason) = 0;  // 0: without an error
};

namespace Interface {
class RemoteLogin : public SSH2::ITransportConfig,
                    public SSH2::ITransportSink,
                    public SSH2::IAuthenticatorUI,
                    public SSH2::IHostKeyUI,
                    public SSH2::IDiffieHellmanGroupExchange {};
}  // namespace Interface

// One SSH connection to a remote root's server, on the remote roots' event loop. It answers the SSH
// library's questions from the root's settings, and trusts only the host keys in "Host Key Database
// Location".
class RemoteLogin final : public VUnknown<Interface::RemoteLogin> {
 public:
  // Retains `owner` and uses `log` until Close.
  RemoteLogin(IRemoteLoginSink& owner, const VirtualRoot::Remote& settings,
              std::shared_ptr<const KovelConfig> config, const RemoteRootLog& log);

  void Connect(const VUnicodeString& product);
  // Ends the connection, and no longer calls the owner. Data that the system hasn't sent yet still
  // goes out, unless `discardsRest` is set.
  void Close(bool discardsRest);
  SSH2::IPacketPump& GetPacketPump() const { return transport_->GetPacketPump(); }

  uint32_t QueryInterface(const InterfaceId& id, void** out) override;

 private:
  // ITransportConfig
  bool GetRemoteAddress(VString* host, uint16_t* port) override;
  VUnicodeString GetHostKeyDatabasePath() override { return config_->HostKeyDatabaseLocation; }
  VString GetKexAlgorithms() override { return VString(settings_.keyExchangeMethods); }
  VString GetHostKeyAlgorithms() override { return VString(settings_.hostKeyAlgorithms); }
  bool OrderHostKeysByKnownKeys() override { return true; }
  SSH2::AlgorithmLists GetAlgorithmLists() override;
  bool IsSshRsaAllowed() override { return true; }
  VString GetServerSigAlgs() override { return {}; }
  IDeferredProcedureDispatcher* GetLookupDispatcher() override;

  // ITransportSink
  void OnConnected() override;
  void OnClosed(const IReportMessageParams& error, SSH2::CloseInitiator initiator, uint32_t flags,
                const VConfigFixupOffer* offer) override;
  void OnStateChange(SSH2::TransportPhase) override {}
  void OnReportMessage(const IReportMessageParams& message, int level, uint32_t flags) override;
  bool OnDebugText(const VUnicodeString&, int, uint32_t) override { return false; }
  int GetDebugLevel() override { return owner_ && log_.HasOwnFiles() ? settings_.debugLevel : 0; }

  // IAuthenticatorUI
  VString GetAuthenticationMethods() override { return VString(settings_.authenticationMethods); }
  void OnAuthenticationStarted(SSH2::IAuthenticator* service) override;
  VUnknownPointer<SSH2::IMethodUI> CreateMethodUI(const VString& method) override;
  VUnknownPointer<SSH2::IHostKeyUI> CreateHostKeyUI() override;

  // IHostKeyUI
  void VerifyHostKey(const SSH2::HostKeyDoubt& doubt, const SSH2::PublicKey& key,
                     SSH2::IHostKeyDecision* decision) override;
  void ShowMessage(const VReportMessageParams&) override {}

  // IDiffieHellmanGroupExchange
  void GetGroupSizes(int32_t* minimum, int32_t* preferred) override;
  void OnPrimeSize(uint32_t) override {}

  VUnknownPointer<IRemoteLoginSink> owner_;
  const VirtualRoot::Remote settings_;
  const std::shared_ptr<const KovelConfig> config_;
  const RemoteRootLog& log_;
  const SSH2::TransportPointer transport_ = SSH2::CreateClientTransport();
  SocketPointer socket_;
};
