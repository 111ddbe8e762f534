#pragma once

#include <optional>

#include "Library/VUtils/net/ISocket.h"
#include "ssh/agent/AgentRequests.h"
#include "ssh/agent/IAgentSink.h"
#include "ssh/packet/FrameReader.h"

namespace SSH2 {

// Talks to the user's key agent, whose socket SSH_AUTH_SOCK names. Only one request is open at a
// time: a new one makes the old one fail. Each ends with a call of the sink, which may come before
// the function returns, and may close or release the client.
class AgentClient final : public VUnknown<ISocketSink> {
 public:
  // `sockets` decides which event loop serves it. `trace` may be null, and must last until Close.
  AgentClient(SocketFactory sockets, IDebugOutput* trace);

  void SetSink(IAgentSink* sink) { sink_ = sink; }
  void Connect();
  // Lets go of the socket and the sink, which both hold the client. The sink hears no more of an
  // open request.
  void Close();

  void RequestIdentities(AgentKeys keys);
  void AddIdentity(const PrivateKey& key, AgentKeys keys);
  void RemoveIdentity(const PublicKey& key, AgentKeys keys);  // no program calls this yet
  void Sign(const PublicKey& key, std::string_view algorithm, SSHPacket::Bytes data);
  void RsaChallenge(const PublicKey& key, SSHPacket::Bytes sessionId, SSHPacket::Bytes challenge);

 private:
  enum class Request { None, Connect, Add, Remove, List, Sign, Challenge };
  struct Reply {
    uint8_t type;
    const char* name;
    std::optional<Request> answers;  // not set: any request
    void (AgentClient::*handle)(SSHPacket& reply);
  };
  static const Reply kReplies[];

  // ISocketSink
  void OnRead(void* context, SocketStatus status, IBuffer* buffer) override;
  void OnWrite(void* context, SocketStatus status, IBuffer* buffer, uint64_t bytes) override;
  void OnConnect(void* context, SocketStatus status) override;

  void SetPendingRequest(Request request);
  void SendRequest(Request request, const SSHPacketPointer& message);
  void CompletePendingRequest(uint32_t status, SSHPacket::Bytes result = {});
  void OnConnectionLost();
  void DropSocket();

  void DispatchReply(SSHPacket reply);
  void OnSuccess(SSHPacket& reply);
  void OnFailure(SSHPacket& reply);
  void OnIdentities(SSHPacket& reply);
  void OnSignResponse(SSHPacket& reply);
  void OnRsaResponse(SSHPacket& reply);

  template <class... Arguments>
  void Trace(const wchar_t* format, const Arguments&... arguments);

  const SocketFactory sockets_;
  IDebugOutput* const trace_;
  SocketPointer socket_;
  VUnknownPointer<IAgentSink> sink_;
  std::optional<FrameReader> frames_;
  bool isConnected_ = false;
  Request pending_ = Request::None;
  unsigned staleReplies_ = 0;  // still to come, for requests that new ones have replaced
};

using AgentPointer = VUnknownPointer<AgentClient>;

inline AgentPointer CreateAgentClient(SocketFactory sockets, IDebugOutput* trace) {
  return MakeObject<AgentClient>(std::move(sockets), trace);
}

}  // namespace SSH2
