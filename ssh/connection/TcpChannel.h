#pragma once

#include <deque>
#include <optional>

#include "Library/VUtils/loop/PendingOutput.h"
#include "Library/VUtils/net/ISocket.h"
#include "ssh/connection/ConsumedData.h"
#include "ssh/connection/IChannelSink.h"
#include "ssh/transport/IPacketPump.h"

namespace SSH2 {

class TcpChannel;

// The creator of a TcpChannel. The channel holds a reference to it until the open has succeeded or
// failed.
class ITcpChannelSink : public IUnknown {
 public:
  // The peer wants to be connected to the channel's target: to be answered with Connect or Refuse,
  // at once or later.
  virtual void OnConnectRequest(TcpChannel&) {}
  // The same for a connection to this side's agent. Refused unless overridden.
  virtual void OnAgentRequest(TcpChannel& channel);
  // Connecting failed. The sink must still answer the open, with Connect or Refuse.
  virtual void OnConnectFailed(TcpChannel&, SocketStatus) {}
  // The peer refused a channel that this side opened.
  virtual void OnOpenFailed(TcpChannel&, uint32_t /*message*/, const wchar_t* /*description*/) {}
};

}  // namespace SSH2

namespace Interface {
class TcpChannel : public SSH2::IChannelSink, public ISocketSink, public SSH2::ISSHPacket {};
}  // namespace Interface

namespace SSH2 {

// A socket's connection carried through an SSH channel. Each direction ends by itself; the channel
// closes once both have, or when the socket fails. Whichever end is slow holds the other one back.
//
// The channel is itself the data packet that it queues at the transport, and takes its bytes from
// the read buffers when it is encoded. So they are copied only once.
class TcpChannel final : public VUnknown<Interface::TcpChannel> {
 public:
  TcpChannel(IPacketPump& pump, ITcpChannelSink& sink);

  // Before the channel opens. Each value is brought into its limits; 0 asks for the default.
  void SetWindowSize(uint32_t bytes);     // what the peer may send ahead
  void SetMaxPacketSize(uint16_t bytes);  // of the peer's packets
  void SetReadBufferCount(uint32_t count);
  void SetReadBufferSize(uint32_t bytes);  // the default depends on the peer's window

  // ---- The peer opens the channel: «direct-tcpip», «forwarded-tcpip» or the agent's type. ----
  void Serve(IChannelProcessor& channel);
  const VString& GetTargetHost() const { return target_.host; }  // an address or a name
  uint16_t GetTargetPort() const { return target_.port; }
  // «forwarded-tcpip» names no target: the sink chooses one by the address at which the peer
  // accepted the connection. No program calls these two yet.
  const VString& GetSourceHost() const { return source_.host; }
  uint16_t GetSourcePort() const { return source_.port; }
  void SetTarget(const VString& host, uint16_t port);
  void Connect(const SocketPointer& socket, const AddressPointer& address);
  void Refuse(OpenFailure reason, const VReportMessageParams& text);

  // ---- A connection that was accepted is offered to the peer. ----
  // `host` and `port` are where the peer wanted the server to listen.
  void OpenForwardedTcpip(ISocket& socket, const VString& host, uint16_t port,
                          const IInternetAddress& originator);
  // A client asks the server to connect to `host` and `port`. No program calls this yet.
  void OpenDirectTcpip(ISocket& socket, const VString& host, uint16_t port,
                       const IInternetAddress& originator);
  void OpenX11(ISocket& socket, const IInternetAddress& originator);
  void OpenAgent(ISocket& socket);

  // IChannelSink, for logs
  VString GetDescription() const override { return description_; }
  VString GetPeerDescription() const override { return peerDescription_; }
  VString GetChannelType() const override { return type_; }

 private:
  struct Host {
    VString host;
    uint16_t port = 0;

    VString GetText() const;
  };

  // IChannelSink
  void OnWindowAdjust() override { SendReceived(); }
  void OnChannelReceive(SSHPacket::Bytes data, SSHPacket& holder) override;
  void OnExtendedData(uint32_t, SSHPacket::Bytes, SSHPacket&) override {}
  void OnEof() override;
  void OnOpenRequest(SSHPacket& open) override;
  void OnOpenConfirmation() override;
  void OnOpenFailure(uint32_t message, const wchar_t* description, const char* language) override;
  void OnClose(const IReportMessageParams& reason) override;
  bool DelaysClose() const override { return !unwritten_.empty(); }
  void OnRequest(const char* name, bool wantReply, SSHPacket& packet) override;
  void OnRequestFailure() override {}
  void OnRequestSuccess() override {}

  // ISocketSink
  void OnRead(void* context, SocketStatus status, IBuffer* buffer) override;
  void OnWrite(void* context, SocketStatus status, IBuffer* buffer, uint64_t bytes) override;
  void OnConnect(void* context, SocketStatus status) override;

  // ISSHPacket: a message with what the socket has sent.
  size_t Prepare() override;
  void CopyPayload(uint8_t* out) const override;
  uint8_t GetMessageNumber() const override;
  void Send() override;
  void Trace(int level, const wchar_t* prefix, IDebugOutput& output) const override;

  void OnSsh1PortOpen(SSHPacket& open);
  void AskToConnect(bool isValid);
  SSHPacketPointer BeginOpen(const char* type, ISocket& socket);
  void OpenTcpip(const char* type, ISocket& socket, const Host& named,
                 const IInternetAddress& originator);
  void SendOpen(const SSHPacketPointer& open);

  void StartReading();
  size_t GetSendableSize() const;
  void SendReceived();
  VUnknownPointer<IBuffer> GetWriteBuffer();
  void WriteNextOrShutDown();
  void Acknowledge(size_t bytes);

  void OnSocketFailed(const wchar_t* trace, SocketStatus status);
  void EndWhatIsDone();
  void CloseSocket();

  IPacketPump& pump_;
  VUnknownPointer<ITcpChannelSink> sink_;
  VUnknownPointer<IChannelProcessor> channel_;  // null once it is closed
  SocketPointer socket_;                        // null before it is there, and once it is closed
  Host source_, target_;
  VString type_, description_, peerDescription_;

  uint32_t window_;
  uint16_t maxPacket_;
  uint32_t readBufferCount_;
  uint32_t readBufferSize_;  // 0: not decided yet

  // From the socket to the peer.
  std::deque<VUnknownPointer<IBuffer>> received_;
  size_t unsent_ = 0;       // bytes of them
  size_t sentOfFirst_ = 0;  // bytes of the first buffer that are sent
  size_t sending_ = 0;      // bytes of the packet that is being encoded
  bool isQueued_ = false;   // the transport has this packet
  bool hasSocketEnded_ = false;

  // From the peer to the socket. The first buffer is being written.
  std::deque<VUnknownPointer<IBuffer>> unwritten_;
  std::vector<VUnknownPointer<IBuffer>> spare_;  // memory that was used lately is the fastest
  ConsumedData written_;
  bool hasPeerEnded_ = false;
  // Keeps the process running while the rest is written after the channel has ended.
  std::optional<PendingOutput> pending_;
  VUnknownPointer<IChannelProcessor> unansweredClose_;

  bool hasFailed_ = false;  // reading from the socket or writing to it
};

}  // namespace SSH2
