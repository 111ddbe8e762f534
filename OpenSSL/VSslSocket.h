#pragma once

#include <deque>
#include <vector>

#include "Library/VUtils/loop/Deadline.h"
#include "Library/VUtils/loop/PendingOutput.h"
#include "Library/VUtils/net/IWrapperSocket.h"
#include "OpenSSL/VSslUserContext.h"

namespace Interface {
class VSslSocket : public ISslSocket, public ISocketSink {};
}  // namespace Interface

// Moves bytes between a socket, the TLS engine and the owner. One read of the lower socket is
// outstanding whenever the last one's bytes are used up; each write of the owner's is one write
// there. VSslSocketInput.cpp holds the way in.
class VSslSocket final : public VUnknown<Interface::VSslSocket> {
 public:
  VSslSocket(ISocket* lower, OpenSSL::VSslUserContext::Role role, const VString& host,
             OpenSSL::VCertificate* certificate, uint32_t flags);

  void Negotiate(void* context) override;
  bool Renegotiate() override;
  void SendSessionTicket() override;
  void ShutdownSsl(void* context, uint32_t how) override;
  void SetSslSink(ISslSocketSink* sink) override;
  bool IsConfidential() const override;
  ISocketCredentials& GetCredentials() override { return engine_; }

  void Read(void* context, IBuffer* buffer) override;
  void Write(void* context, IBuffer* buffer) override;
  SocketStatus Shutdown(int how) override;
  void Close() override;
  void SetSink(ISocketSink* sink) override;

  // The handshake follows a connect by itself.
  void Connect(void* context, IInternetAddress* address) override;
  void ConnectToHost(void* context, const char* host, uint16_t port,
                     IHostnameResolverSink* observer) override;
  void ConnectByName(void* context, const char* host, uint16_t port,
                     IHostnameResolverSink* observer) override;

  // These fail with EOPNOTSUPP.
  void WriteTo(void* context, IInternetAddress* to, IBuffer* buffer) override;
  void ReadFrom(void* context, IBuffer* buffer) override;

  void SetListenSink(IListenSocketSink* sink) override { lower_->SetListenSink(sink); }
  SocketStatus Create(IInternetAddress* address) override { return lower_->Create(address); }
  SocketStatus Bind(void* context, IInternetAddress* at) override {
    return lower_->Bind(context, at);
  }
  SocketStatus Listen(int backlog) override { return lower_->Listen(backlog); }
  void Accept(void* context) override { lower_->Accept(context); }
  SocketStatus SetInheritable(bool on) override { return lower_->SetInheritable(on); }
  SocketStatus SetOption(int name, const void* value, socklen_t size, int level) override {
    return lower_->SetOption(name, value, size, level);
  }
  SocketStatus GetOption(int name, void* value, socklen_t* size, int level) override {
    return lower_->GetOption(name, value, size, level);
  }
  SocketStatus GetPeerAddress(IInternetAddress** to) override { return lower_->GetPeerAddress(to); }
  SocketStatus GetLocalAddress(IInternetAddress** to) override {
    return lower_->GetLocalAddress(to);
  }

 private:
  using BufferPointer = VUnknownPointer<IBuffer>;
  using SelfPointer = VUnknownPointer<VSslSocket>;

  enum class Phase {
    Created,
    Negotiating,
    Failed,  // the handshake; nothing is read any more
    Established,
    Leaving,  // after ShutdownSsl: writes are in clear, the peer's records may still come
    Clear,
  };
  struct PendingRead {
    void* context;
    BufferPointer buffer;
  };
  struct PendingWrite {
    enum class Kind { Owner, Abandoned, Protocol, HandshakeAlert, SslShutdownAlert, FinalAlert };
    Kind kind;
    void* context = nullptr;
    BufferPointer plain = {};
    SocketStatus refusal = 0;  // not 0: refused with this; the owner hears of it in turn
  };
  using Kind = PendingWrite::Kind;

  void OnRead(void* context, SocketStatus status, IBuffer* buffer) override;
  void OnWrite(void* context, SocketStatus status, IBuffer* buffer, uint64_t bytes) override;
  void OnConnect(void* context, SocketStatus status) override;

  void QueuePump();
  void Pump();
  bool AdvanceHandshake();
  void EndHandshake(SocketStatus status);
  bool ServeRead();
  bool Fill(std::span<uint8_t>& room);
  bool DecryptRecord(std::span<uint8_t>& room);
  bool LeaveTls(std::span<uint8_t>& room);
  std::optional<SocketStatus> GetEndOfInput() const;
  void CompleteRead(SocketStatus status, size_t length);
  void ReadLower();

  IBuffer* GetOutput();
  void Send(PendingWrite write);
  void SendProtocolOutput();
  void Refuse(void* context, IBuffer* buffer, SocketStatus status);
  void AcknowledgeAtOnce();
  void CompleteWrite(const PendingWrite& write, SocketStatus status);
  bool RefuseConnect(void* context);

  bool MakeAlert();
  void SendAlert(Kind kind, void* context);
  void OnFinalAlertWritten(SocketStatus status);
  void AbortRequests();
  void CloseLower();
  void ForgetOwner();

  const SocketPointer lower_;
  OpenSSL::VSslUserContext engine_;
  ISocketSink* sink_ = nullptr;
  VUnknownPointer<ISocketSink> heldSink_;  // the same, until the socket is closed
  VUnknownPointer<ISslSocketSink> sslSink_;
  Phase phase_ = Phase::Created;
  void* negotiationContext_ = nullptr;

  std::deque<PendingRead> reads_;
  BufferPointer inputBuffer_;
  std::span<const uint8_t> input_;  // what is left of it
  bool reading_ = false;
  bool pumping_ = false;
  bool pumpQueued_ = false;
  std::optional<SocketStatus> lowerEnd_;  // how the lower socket's stream ended
  SocketStatus tlsFailure_ = 0;
  bool peerClosed_ = false;
  bool closeNotifyDue_ = false;
  bool dropsRecords_ = false;  // while leaving

  std::deque<PendingWrite> writes_;
  std::vector<BufferPointer> outputs_;  // spare ones; the last is being filled
  size_t protocolWrites_ = 0;
  SocketStatus writeFailure_ = 0;

  bool alertMade_ = false;
  Deadline alertTimer_;
  std::optional<PendingOutput> unsentAlert_;  // keeps the process alive until the alert is sent
  bool alertTimedOut_ = false;
  VUnknownPointer<IShutdownSocketSink> shutdownSink_;  // while a Shutdown is under way
  int shutdownHow_ = 0;
  bool closed_ = false;  // for the owner; the lower socket may still be sending the alert
};
