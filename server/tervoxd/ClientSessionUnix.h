#pragma once

#include "server/session/CommonClientSession.h"
#include "server/tervoxd/forwarding/PortForwarding.h"
#include "server/tervoxd/forwarding/RemoteForwards.h"
#include "ssh/connection/ConnectionService.h"
#include "ssh/gssapi/IGssapiControl.h"
#include "ssh/transport/ITransport.h"

// One SSH connection: it owns the transport, answers what the transport wants to know, and hears
// what becomes of it.
class ClientSessionUnix final : public CommonClientSession,
                                public SSH2::ITransportConfig,
                                public SSH2::IGssapiControl,
                                public SSH2::ITransportSink,
                                public IPortForwarder,
                                public SSH2::IUnsupportedChannelSink {
 public:
  ClientSessionUnix();

  // One count of references for all faces.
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
  SSH2::ConnectionService* GetConnectionService() const;  // null until the user is logged in
  void TellAddressesToPrograms();
  VLogEvent MakeTransportEvent(const VUnicodeString& text, uint32_t flags) const;
  void LogClose(const IReportMessageParams& error, SSH2::CloseInitiator initiator) const;
  void LogUnmatchedAlgorithms() const;

  // What every key exchange goes by. The user's own sub-configuration applies only after the
  // log-in: with its lists, the next exchange could fail in the middle of a transfer.
  std::shared_ptr<const KovelConfig> exchangeConfig_;
  SSH2::TransportPointer transport_;
  SocketPointer connection_;  // the transport's, only to be asked for its state
  std::unique_ptr<RemoteForwards> remoteForwards_;  // while the user is logged in
  bool isLoggedIn_ = false;
  Deadline rekeyTimer_;
  Deadline keepAliveTimer_;
};
