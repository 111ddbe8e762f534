#pragma once

#include <map>
#include <optional>

#include "ssh/packet/RemoteIdentification.h"
#include "ssh/transport/IPacketPump.h"
#include "ssh/transport/KexDriver.h"
#include "ssh/transport/PacketOutput.h"
#include "ssh/transport/PacketReader.h"
#include "ssh/transport/TransportBase.h"
#include "ssh/transport/TransportState.h"

namespace Interface {
class Transport : public SSH2::ITransport,
                  public SSH2::IPacketPump,
                  public ISocketSink,
                  public IHostnameResolverSink {};
}  // namespace Interface

namespace SSH2 {

// The base of the client's and the server's transport: the states from connecting to closing, the
// transport layer's messages, and the dispatch of all others. A PacketReader reads packets, a
// PacketOutput writes them, and a KexDriver changes their keys.
//
// Everything happens on the loop's thread. Whatever is called from here may close the transport.
class Transport : public TransportBase<Interface::Transport>, public PacketOutput::Owner {
 public:
  // ---- ITransport. ----
  void SetProbeOnly(bool on) override { probeOnly_ = on; }
  void Close(bool force) override;
  void SendIgnore(size_t size) override;
  void SendDebug(bool alwaysDisplay, const wchar_t* message, const char* language) override;
  void SendRequestSuccess() override;
  void SendRequestFailure() override;
  void Rekey() override { kex_.Rekey(); }
  void RegisterService(const char* name, ServiceFactory factory) override;

  size_t SetWriteBufferSize(size_t bytes) override;
  unsigned SetWriteBufferCount(unsigned count) override;
  void WrapSocket(IWrapperSocket* wrapper) override;

  uint64_t GetIdleSeconds() const override;
  bool GetRemoteIdentification(VString& out) const override;
  bool GetRemoteSoftware(VString& name, VString& version) const override;
  bool GetServerSigAlgs(VString& out) const override;
  bool GetKexMethod(VString& out) const override;
  bool GetHostKeyAlgorithm(VString& out) const override;
  bool GetCiphers(VString* send, VString* receive) const override;
  bool GetMacs(VString* send, VString* receive) const override;
  bool GetCompressions(VString* send, VString* receive) const override;
  bool GetPeerKexAlgorithms(VString& out) const override;
  bool GetPeerHostKeyAlgorithms(VString& out) const override;
  bool GetPeerCiphers(VString* send, VString* receive) const override;
  bool GetPeerMacs(VString* send, VString* receive) const override;
  bool GetPeerCompressions(VString* send, VString* receive) const override;
  IUnknown* GetKexGssapiContext() const override;

  // ---- IPacketPump. ----
  using IPacketPump::SendPacket;
  void SendPacket(ISSHPacket* packet) override;
  void SendInTurn(ISSHPacket* packet, uint64_t& turn) override;
  void HoldOutput() override { output_.Hold(); }
  void ReleaseOutput() override { output_.Release(); }
  void Disconnect(DisconnectReason reason, const VReportMessageParams& description,
                  const VReportMessageParams& localError = VReportMessageParams(),
                  bool force = false) override;
  void OnInvalidPacket(const SSHPacket& packet) override;
  void CloseQuietly() override;
  void SetService(Service* service) override;
  void StartDelayedCompression() override;
  SSHPacket::Bytes GetSessionId() const override { return kex_.GetSessionId(); }
  uint32_t ClampMaxPacketSize(uint32_t size) const override;
  uint32_t GetCapabilities() const override { return capabilities_; }
  bool SendsUtf8() const override;

  // ---- What sides differ in. ----
  virtual VString GetHostKeyList() = 0;  // for our KEXINIT
  virtual void OnFirstKeys() {}          // the peer's first NEWKEYS has arrived
  virtual void OnFirstKeysSent() {}      // our first NEWKEYS is queued, with nothing behind it yet
  virtual void VerifyHostKey(const PublicKey& key) = 0;

  // ---- For the key exchange. ----
  TransportState GetState() const { return state_; }
  bool ChangeState(TransportState state);
  bool IsProbeOnly() const { return probeOnly_; }
  bool AwaitsLogin() const { return IsServer() && (!service_ || isLoggingIn_); }
  const VString& GetLocalLine() const { return localLine_; }
  const VString& GetRemoteLine() const { return remoteLine_; }
  PacketOutput& GetOutput() { return output_; }
  PacketReader& GetReader() { return reader_; }
  bool KeepsCompressionActive() const;
  bool OnCompressionFailed();  // answers false
  void OnStrictKexViolation(const SSHPacket& packet);
  void OnKeysExchanged();
  void ContinueReceiving();

  // ---- PacketOutput::Owner. ----
  void OnNewKeysWritten() override { kex_.OnNewKeysWritten(); }
  void OnOutputFailed(const VReportMessageParams& error) override;

 protected:
  explicit Transport(bool loopCheck);

  void Initialize(ISocket* socket, ITransportSink* sink, ITransportConfig* config);
  void StartConnection();
  // Closes the socket and notifies service and sink. Later calls do nothing.
  virtual void CloseTransport(bool force, VReportMessageParams error = VReportMessageParams());

  virtual void OnDisconnecting() {}  // the DISCONNECT is about to be sent
  virtual void OnDisconnectSent() { CloseTransport(false); }

  // A line before the peer's identification. False: it isn't allowed.
  virtual bool OnPreIdentificationLine(const VString& line) = 0;
  virtual bool AcceptsServiceAccept(const VString& name) = 0;

  ISocket* GetSocket() const { return socket_.Get(); }
  KexDriver& GetKex() { return kex_; }
  void SetCloseInitiator(CloseInitiator initiator) { closeInitiator_ = initiator; }

 private:
  enum class Allowed { Always, NotInStrictKex, UnderKeys };
  struct MessageHandler {
    uint8_t number;
    Allowed allowed;
    void (Transport::*handle)(SSHPacket& packet);
  };
  static const MessageHandler kMessageHandlers[];
  enum class AfterKeyExchange { GoOn, Stop, Close };

  // ISocketSink
  void OnRead(void* context, SocketStatus status, IBuffer* buffer) override;
  void OnWrite(void* context, SocketStatus status, IBuffer* buffer, uint64_t bytes) override;
  void OnConnect(void* context, SocketStatus status) override;

  void ProcessReceived();
  void ReadPackets();
  bool MustPeerWait();
  bool ReadIdentification();
  bool TakeIdentificationLine(VString& line);
  void OnIdentification();
  void CloseUnidentified();
  void OnUnreadable(PacketReader::Result result, std::span<const uint8_t> received);

  void Dispatch(std::span<uint8_t> payload);
  void Handle(SSHPacket& packet);
  void OnUnknownMessage(SSHPacket& packet);
  bool IsInStrictKex() const;
  void OnDisconnectMessage(SSHPacket& packet);
  void OnIgnore(SSHPacket& packet);
  void OnUnimplemented(SSHPacket& packet);
  void OnDebugMessage(SSHPacket& packet);
  void OnServiceRequest(SSHPacket& packet);
  void OnServiceAccept(SSHPacket& packet);
  void OnExtInfo(SSHPacket& packet);
  void OnKexInit(SSHPacket& packet);
  void OnNewKeys(SSHPacket& packet);
  void SendTcpAcknowledgement();
  VUnknownPointer<Service> CreateService(const VString& name);

  static constexpr TransportBuffers kReadBuffers{32768, 6};
  // Few, because channels can't take turns with packets that are in these buffers already.
  static constexpr TransportBuffers kWriteBuffers{32768, 2};

  const bool loopCheck_;  // refuses a peer that is this very server
  TransportState state_ = TransportState::NotConnected;
  bool probeOnly_ = false;
  AfterKeyExchange afterKeyExchange_ = AfterKeyExchange::GoOn;

  std::optional<RemoteIdentification> peerIdentification_;
  uint32_t capabilities_ = kDefault;
  VString serverSigAlgs_;

  bool isReading_ = false;
  bool isDispatching_ = false;  // what is sent meanwhile answers the peer
  PacketReader reader_;
  PacketOutput output_;
  KexDriver kex_;
  bool delayedCompressionStarted_ = false;

  bool isLoggingIn_ = false;  // a server whose service is the log-in
  std::map<VString, ServiceFactory> services_;

  uint32_t closeFlags_ = 0;
  SocketStatus writeError_ = 0;
  VFileTime lastActivity_;
};

}  // namespace SSH2
