#pragma once

#include <deque>

#include "keyassist/ssh1/transport/Framing.h"
#include "keyassist/ssh1/transport/ITransport.h"
#include "keyassist/ssh1/transport/KeyExchange.h"
#include "ssh/transport/IHostKeyVerifier.h"
#include "ssh/transport/TransportBase.h"

namespace Interface {
class SSH1Transport : public SSH1::ITransport,
                      public SSH1::IPacketPump,
                      public SSH2::IHostkeyProcessor,
                      public ISocketSink,
                      public IHostnameResolverSink {};
}  // namespace Interface

namespace SSH1 {

// A client's connection in protocol 1.5: the identifications, the session key, the transport's own
// messages, and the dispatch of all others to the current service.
//
// Everything happens on the thread of the process's loop. Whatever is called from here may close
// the transport.
class Transport final : public SSH2::TransportBase<Interface::SSH1Transport> {
 public:
  // Makes the service that runs once the server has taken the session key.
  using LogInFactory = VUnknownPointer<SSH2::Service> (*)(SSH1::IPacketPump& pump);
  explicit Transport(LogInFactory createLogIn)
      : TransportBase(kDefaultReadBuffers), createLogIn_(createLogIn) {}

  // ---- ITransport. ----
  void Start(ISocket* socket, SSH2::ITransportSink* sink, SSH2::ITransportConfig* config) override;
  void Close(bool force) override;
  void SendIgnore(size_t size) override;
  void SendDebug(bool alwaysDisplay, const wchar_t* message, const char* language) override;

  size_t SetWriteBufferSize(size_t bytes) override;
  unsigned SetWriteBufferCount(unsigned count) override;
  void SetClientObject(IUnknown* object) override { clientObject_ = object; }

  bool GetCiphers(VString* send, VString* receive) const override;
  bool GetRemoteIdentification(VString& out) const override;
  bool GetRemoteSoftware(VString& name, VString& version) const override;

  // ---- IPacketPump. ----
  using SSH2::IPacketPump::SendPacket;
  void SendPacket(SSH2::ISSHPacket* packet) override;
  void HoldOutput() override { ++outputHolds_; }
  void ReleaseOutput() override;
  void HoldInput() override { ++inputHolds_; }
  void ReleaseInput() override;
  void EnableCompression() override;
  // SSH-1 sends no reason, only the description.
  void Disconnect(SSH2::DisconnectReason reason, const VReportMessageParams& description,
                  const VReportMessageParams& localError, bool force) override;
  void OnInvalidPacket(const SSHPacket& packet) override;
  void CloseQuietly() override;
  void SetService(SSH2::Service* service) override;  // and starts it
  SSHPacket::Bytes GetSessionId() const override { return exchange_.GetSessionId(); }
  uint32_t GetAuthenticationMask() const override { return exchange_.GetAuthenticationMask(); }
  IUnknown* GetClientObject() const override { return clientObject_.Get(); }
  uint32_t ClampMaxPacketSize(uint32_t size) const override;

 private:
  using Self = VUnknownPointer<Transport>;

  // A connection begins with NotConnected. The other states stand from the last to the first, so
  // that a smaller one is closer to the end.
  enum class State {
    NotConnected,
    Closed,
    SendDisconnect,     // a DISCONNECT is on its way out
    Closing,            // what services have queued still goes out
    TransportStopping,  // a busy service may finish
    ExpectIdentifier,
    ExpectServerKey,
    Connection,
  };
  // The steps within ExpectServerKey.
  enum class KeyStep { AwaitServerKeys, VerifyHostKey, SessionKeyQueued, SessionKeySent };

  struct MessageHandler {
    Message number;
    bool (Transport::*handle)(SSHPacket& packet);  // false: it must not come now
  };
  static const MessageHandler kMessageHandlers[];

  // ISocketSink
  void OnRead(void* context, SocketStatus status, IBuffer* buffer) override;
  void OnWrite(void* context, SocketStatus status, IBuffer* buffer, uint64_t bytes) override;
  void OnConnect(void* context, SocketStatus status) override;
  // IHostkeyProcessor
  void ContinueKeyExchange() override;
  void RejectHostKey() override;
  void OnCertificateAuthorityFailure() override { RejectHostKey(); }

  // ---- States and the socket: Transport.cpp. ----
  bool ChangeState(State state);
  void ContinueReceiving();
  bool MayRead() const;
  bool ReadIdentificationLine();
  void OnIdentification();
  bool ReadPacket();
  void WriteQueued();
  void Encode(SSH2::ISSHPacket& packet, SSHPacket& out);
  void Write(SSHPacket::Bytes bytes);
  bool IsAllWritten() const { return queue_.empty() && writesInFlight_ == 0 && !isWriting_; }
  void Fail(const VReportMessageParams& error);
  void CloseTransport(SocketStatus status = 0);

  // ---- The server's messages: TransportDispatch.cpp. ----
  void Dispatch(SSHPacket::Bytes payload);
  bool PassToService(SSHPacket& packet);
  bool OnDisconnectMessage(SSHPacket& packet);
  bool OnPublicKey(SSHPacket& packet);
  bool OnSuccess(SSHPacket& packet);
  bool OnFailure(SSHPacket& packet);
  bool OnIgnore(SSHPacket& packet);
  bool OnDebugMessage(SSHPacket& packet);

  static constexpr SSH2::TransportBuffers kDefaultWriteBuffers{2048, 3},
      kDefaultReadBuffers{4096, 3};

  const LogInFactory createLogIn_;
  VUnknownPointer<IUnknown> clientObject_;
  State state_ = State::NotConnected;

  SSH2::IHostKeyVerifier::Host host_;
  std::string partialLine_;
  KeyStep keyStep_ = KeyStep::AwaitServerKeys;
  KeyExchange exchange_;

  PacketReader reader_;
  int inputHolds_ = 0;
  bool isReceiving_ = false;  // a read is open, or what it brought is being dealt with

  SSH2::TransportBuffers writeBuffers_ = kDefaultWriteBuffers;
  std::deque<SSH2::PacketPointer> queue_;
  PacketWriter writer_;
  int outputHolds_ = 0;
  unsigned writesInFlight_ = 0;
  bool isWriting_ = false;
};

}  // namespace SSH1
