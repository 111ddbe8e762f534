#pragma once

#include <deque>
#include <optional>

#include "keyassist/ssh1/transport/Framing.h"
#include "keyassist/ssh1/transport/ITransport.h"
#include "keyassist/ssh1/transport/KeyExchange.h"
#include "ssh/transport/IHostKeyVerifier.h"
#include "ssh/transport/ReceiveBuffer.h"
#include "ssh/transport/RemoteHostName.h"
#include "ssh/transport/Service.h"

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
class Transport final : public VUnknown<Interface::SSH1Transport> {
 public:
  // Makes the service that runs once the server has taken the session key.
  using LogInFactory = VUnknownPointer<SSH2::Service> (*)(SSH1::IPacketPump& pump);
  explicit Transport(LogInFactory createLogIn) : createLogIn_(createLogIn) {}

  // ---- ITransport. ----
  void Start(ISocket* socket, SSH2::ITransportSink* sink, SSH2::ITransportConfig* config) override;
  void Close(bool force) override;
  void SendIgnore(size_t size) override;
  void SendDebug(bool alwaysDisplay, const wchar_t* message, const char* language) override;
  SSH2::IPacketPump& GetPacketPump() override { return *this; }

  size_t SetWriteBufferSize(size_t bytes) override;
  unsigned SetWriteBufferCount(unsigned count) override;
  size_t SetReadBufferSize(size_t bytes) override;
  unsigned SetReadBufferCount(unsigned count) override;
  void WrapSocket(IWrapperSocket* wrapper) override;
  void SetIdentification(const char* text) override { localLine_ = text; }
  void SetClientObject(IUnknown* object) override { clientObject_ = object; }

  bool GetRemoteFQDN(IHostnameResolverSink* sink, void* context, VString& name) override;
  SocketStatus GetRemoteAddress(IInternetAddress** out) override;
  SocketStatus GetLocalAddress(IInternetAddress** out) override;
  VFileTime GetConnectTime() const override { return connectTime_; }
  uint64_t GetBytesSent() const override { return bytesSent_; }
  uint64_t GetBytesReceived() const override { return bytesReceived_; }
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
  SSH2::ITransport& GetTransport() override { return *this; }
  VUnknownPointer<SSH2::Service> GetService() const override { return service_; }
  void SetService(SSH2::Service* service) override;  // and starts it
  SSHPacket::Bytes GetSessionId() const override { return exchange_.GetSessionId(); }
  uint32_t GetAuthenticationMask() const override { return exchange_.GetAuthenticationMask(); }
  SSH2::ITransportSink* GetSink() const override { return sink_.Get(); }  // null once it is closed
  SSH2::ITransportConfig* GetConfig() const override { return config_.Get(); }  // the same
  IUnknown* GetClientObject() const override { return clientObject_.Get(); }
  uint32_t ClampMaxPacketSize(uint32_t size) const override;
  int GetDebugLevel() const override { return sink_ ? sink_->GetDebugLevel() : 0; }
  void Output(int level, const VUnicodeString& text) override;
  void OutputLine(int level, const VUnicodeString& text) override;

 private:
  using Self = VUnknownPointer<Transport>;

  // From the end to the beginning, so that «below» means «closer to the end».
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
  enum class Keys { Awaited, BeingVerified, Queued, Sent };

  struct MessageHandler {
    Message number;
    bool (Transport::*handle)(SSHPacket& packet);  // false: it must not come now
  };
  static const MessageHandler kMessageHandlers[];

  // ISocketSink
  void OnRead(void* context, SocketStatus status, IBuffer* buffer) override;
  void OnWrite(void* context, SocketStatus status, IBuffer* buffer, uint64_t bytes) override;
  void OnReadOob(void*, SocketStatus, IBuffer*) override {}
  void OnWriteOob(void*, SocketStatus, IBuffer*, uint64_t) override {}
  void OnConnect(void* context, SocketStatus status) override;
  // IHostnameResolverSink
  void OnResolved(void* context, const IReportMessageParams* status,
                  const HostnameResolution* result) override;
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
  void NoteEnd(SSH2::CloseInitiator initiator, const VReportMessageParams& reason);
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

  static constexpr size_t kDefaultWriteSize = 2048, kDefaultReadSize = 4096;
  static constexpr size_t kLargestBuffer = 16 << 20;
  static constexpr unsigned kDefaultBufferCount = 3;

  const LogInFactory createLogIn_;
  VUnknownPointer<SSH2::ITransportSink> sink_;
  VUnknownPointer<SSH2::ITransportConfig> config_;
  VUnknownPointer<IUnknown> clientObject_;
  VUnknownPointer<SSH2::Service> service_;
  SocketPointer socket_;
  State state_ = State::NotConnected;

  SSH2::IHostKeyVerifier::Host host_;
  SSH2::RemoteHostName remoteHostName_{*this};
  VString localLine_, remoteLine_;  // identifications
  std::string partialLine_;
  Keys keys_ = Keys::Awaited;
  KeyExchange exchange_;

  size_t readBufferSize_ = kDefaultReadSize;
  unsigned readBufferCount_ = kDefaultBufferCount;
  std::optional<SSH2::ReceiveBuffer> received_;
  PacketReader reader_;
  int inputHolds_ = 0;
  bool isReceiving_ = false;   // a read is open, or what it brought is being dealt with
  bool isUnreadable_ = false;  // a packet was damaged: all further input is dropped

  size_t writeBufferSize_ = kDefaultWriteSize;
  unsigned writeBufferCount_ = kDefaultBufferCount;
  std::deque<SSH2::PacketPointer> queue_;
  PacketWriter writer_;
  int outputHolds_ = 0;
  unsigned writesInFlight_ = 0;
  bool isWriting_ = false;

  SSH2::CloseInitiator closeInitiator_ = SSH2::CloseInitiator::Nobody;
  VReportMessageParams closeReason_;  // of the first DISCONNECT, whoever sent it
  VFileTime connectTime_ = VGetSystemTimeAsFileTime();
  uint64_t bytesSent_ = 0;
  uint64_t bytesReceived_ = 0;
};

}  // namespace SSH1
