#pragma once

#include "server/session/CommonClientSession.h"
#include "server/tervoxd/forwarding/PortForwarding.h"
#include "server/tervoxd/forwarding/RemoteForwards.h"
#include "ssh/connection/ConnectionService.h"
#include "ssh/gssapi/IGssapiControl.h"
#include "ssh/transport/ITransport.h"

// The session of one SSH connection. It owns the transport, gives it its settings, and receives its
// events.
class ClientSessionUnix final : public CommonClientSession,
                                public SSH2::ITransportConfig,
                                public SSH2::IGssapiControl,
                                public SSH2::ITransportSink,
                                public IPortForwarder,
                                public SSH2::IUnsupportedChannelSink {
 public:
  ClientSessionUnix();

  // All bases share one reference count.
  uint32_t QueryInterface(const InterfaceId& id, void** out) override {
    return CommonClientSession::QueryInterface(id, out);
  }
  int64_t AddRef() override { return CommonClientSession::AddRef(); }
  int64_t Release() override { return CommonClientSession::Release(); }

  void Start(void* listenContext, ISocket* socket, IInternetAddress* local,
             IInternetAddress* client) override;
  void Terminate(const VReportMessageParams& reason) override;
  bool IsEnding() const override;
  SSH2::ITransport* GetTransport() const { return transport_.Get(); }  // null once it is closed
  RemoteForwards& GetRemoteForwards() override { return *remoteForwards_; }
  VUnicodeString GetProtocolNames() const override;

 private:
  // CommonClientSession
  void StartProtocol() override;
  void EndSession() override;
  void RefuseConnection(const VReportMessageParams& message) override;
  uint64_t GetIdleSeconds() const override;
  IdleLimit GetIdleLimit() const override;
  void StartRekeyTimer();
  bool CanPeerRekey() const;
  void StartKeepAliveTimer();
  void EndIfSilent(uint32_t seconds);
  void StopTimers() override;

  // ITransportConfig
  VString GetKexAlgorithms() override;
  VString GetHostKeyAlgorithms() override;
  SSH2::AlgorithmLists GetAlgorithmLists() override;
  bool IsSshRsaAllowed() override;
  VString GetServerSigAlgs() override;
  int GetChannelLimit() override;

  // IGssapiControl
  SSH2::GssapiDelegation GetDelegation() override { return SSH2::GssapiDelegation::Full; }
  std::optional<VUnicodeString> GetServicePrincipalName() override;

  // ITransportSink
  void OnConnected() override;
  void OnClosed(const IReportMessageParams& error, SSH2::CloseInitiator initiator, uint32_t flags,
                const VConfigFixupOffer* offer) override;
  void OnStateChange(SSH2::TransportPhase phase) override;
  void OnReportMessage(const IReportMessageParams& message, int level, uint32_t flags) override;
  bool OnDebugText(const VUnicodeString& text, int level, uint32_t flags) override;
  int GetDebugLevel() override { return CommonClientSession::GetDebugLevel(); }

  void OnUnsupportedChannel(const char* type) override;

  void StartTransport();
  SSH2::ConnectionService* GetConnectionService() const;  // null unless the user is logged in
  void TellAddressesToPrograms();
  VLogEvent MakeTransportEvent(const VUnicodeString& text, uint32_t flags) const;
  void LogClose(const IReportMessageParams& error, SSH2::CloseInitiator initiator) const;
  void LogUnmatchedAlgorithms() const;

  // The settings of every key exchange. They don't change when the user's sub-configuration comes
  // into force: with its lists, the next exchange could fail in the middle of a transfer.
  std::shared_ptr<const KovelConfig> exchangeConfig_;
  SSH2::TransportPointer transport_;
  // The transport's socket: asked for its state, and shut down if the client is silent.
  SocketPointer connection_;
  std::unique_ptr<RemoteForwards> remoteForwards_;  // while the user is logged in
  bool isLoggedIn_ = false;
  Deadline rekeyTimer_;
  Deadline keepAliveTimer_;
};
