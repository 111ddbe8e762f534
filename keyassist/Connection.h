#pragma once

#include "keyassist/KeyassistUnix.h"
#include "ssh/client/IAuthenticatorUI.h"
#include "ssh/gssapi/IGssapiControl.h"
#include "ssh/kex/IDiffieHellmanGroupExchange.h"
#include "ssh/transport/IPacketPump.h"

class IConnectionSink {
 public:
  virtual ~IConnectionSink() = default;
  virtual void OnConnected(SSH2::IPacketPump& pump) = 0;  // the user is logged in
  // The reason is ready to be shown, and never empty: only Close ends a connection in good order.
  virtual void OnConnectionClosed(const VReportMessageParams& reason) = 0;
};

namespace Interface {
class Connection : public SSH2::ITransportConfig,
                   public SSH2::ITransportSink,
                   public SSH2::IAuthenticatorUI,
                   public SSH2::IDiffieHellmanGroupExchange,
                   public SSH2::IGssapiControl {};
}  // namespace Interface

// The connection to the server that the command line names: it answers the SSH library from the
// command line, and with prompts. It and its transport hold each other until one is closed.
class Connection final : public VUnknown<Interface::Connection> {
 public:
  Connection(KeyassistUnix& application, IConnectionSink& owner);

  void Connect();
  void Close();  // at once; the owner hears no more
  // Gives up on a server that takes too long to greet, to log the user in, or from one answer to
  // the next. Other traffic doesn't count: a server can send that for ever.
  void OnTick(std::chrono::nanoseconds waited);
  void OnAnswer() { waited_ = {}; }

  uint32_t QueryInterface(const InterfaceId& id, void** out) override;

 private:
  // ITransportConfig
  bool GetRemoteAddress(VString* host, uint16_t* port) override;
  VUnicodeString GetHostKeyDatabasePath() override;
  VString GetKexAlgorithms() override { return commandLine_.kexMethods; }
  VString GetHostKeyAlgorithms() override { return commandLine_.hostKeyAlgorithms; }
  bool OrderHostKeysByKnownKeys() override { return commandLine_.ordersHostKeysByKnownKeys; }
  SSH2::AlgorithmLists GetAlgorithmLists() override;
  bool IsSshRsaAllowed() override { return true; }
  VString GetServerSigAlgs() override { return {}; }

  // ITransportSink
  void OnConnected() override;
  void OnClosed(const IReportMessageParams& error, SSH2::CloseInitiator initiator, uint32_t flags,
                const VConfigFixupOffer* offer) override;
  void OnStateChange(SSH2::TransportPhase) override {}
  void OnReportMessage(const IReportMessageParams& message, int level, uint32_t flags) override;
  bool OnDebugText(const VUnicodeString&, int, uint32_t) override { return false; }
  int GetDebugLevel() override { return commandLine_.traceLevel; }

  // IAuthenticatorUI
  VString GetAuthenticationMethods() override;
  void OnAuthenticationStarted(SSH2::IAuthenticator* service) override;
  VUnknownPointer<SSH2::IMethodUI> CreateMethodUI(const VString& method) override;
  VUnknownPointer<SSH2::IHostKeyUI> CreateHostKeyUI() override;
  void DisplayBanner(const VUnicodeString& text) override;

  // IDiffieHellmanGroupExchange
  void GetGroupSizes(int32_t* minimum, int32_t* preferred) override;
  void OnPrimeSize(uint32_t bits) override;

  // IGssapiControl
  SSH2::GssapiDelegation GetDelegation() override { return SSH2::GssapiDelegation::Full; }
  std::optional<VUnicodeString> GetServicePrincipalName() override {
    return commandLine_.servicePrincipalName;
  }

  void End(const VReportMessageParams& reason);
  void Lose(const VReportMessageParams& symptom);

  KeyassistUnix& application_;
  const CommandLine& commandLine_;
  IConnectionSink* owner_;  // until the end
  const SSH2::TransportPointer transport_;
  SocketPointer socket_;
  bool isIdentified_ = false;
  std::chrono::nanoseconds waited_{};  // since the last answer
};
