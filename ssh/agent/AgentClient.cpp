#include "ssh/agent/AgentClient.h"

#include <algorithm>
#include <cstdlib>

#include "Library/VUtils/loop/ISelector.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/net/VAddressUnix.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "ssh/agent/AgentMessages.h"
#include "ssh/agent/AgentProtocol.h"

namespace SSH2 {

static constexpr char kSocketVariable[] = "SSH_AUTH_SOCK";
static constexpr uint32_t kLongestFrame = 0xFFFFFF;
static constexpr size_t kReadSize = 2048;

const AgentClient::Reply AgentClient::kReplies[] = {
    {SSH1_AGENT_RSA_IDENTITIES_ANSWER, "SSH1_AGENT_RSA_IDENTITIES_ANSWER", Request::List,
     &AgentClient::OnIdentities},
    {SSH1_AGENT_RSA_RESPONSE, "SSH1_AGENT_RSA_RESPONSE", Request::Challenge,
     &AgentClient::OnRsaResponse},
    {SSH_AGENT_FAILURE, "SSH_AGENT_FAILURE", {}, &AgentClient::OnFailure},
    {SSH_AGENT_SUCCESS, "SSH_AGENT_SUCCESS", {}, &AgentClient::OnSuccess},
    {SSH2_AGENT_IDENTITIES_ANSWER, "SSH2_AGENT_IDENTITIES_ANSWER", Request::List,
     &AgentClient::OnIdentities},
    {SSH2_AGENT_SIGN_RESPONSE, "SSH2_AGENT_SIGN_RESPONSE", Request::Sign,
     &AgentClient::OnSignResponse},
};

static VUnicodeString Describe(uint32_t status) {
  return VReportMessageParams(status).GetSingleLineTextTrimmed();
}

template <class... Arguments>
void AgentClient::Trace(const wchar_t* format, const Arguments&... arguments) {
  if (trace_) trace_->Trace(kLevelDetails, format, arguments...);
}

AgentClient::AgentClient(SocketFactory sockets, IDebugOutput* trace)
    : sockets_(std::move(sockets)), trace_(trace) {}

// ---- The connection. ----

void AgentClient::Connect() {
  const auto self = AgentPointer::Retain(this);
  SetPendingRequest(Request::Connect);
  if (isConnected_) {
    Trace(L"[Agent] : Already connected.");
    return CompletePendingRequest(0);
  }
  const char* path = getenv(kSocketVariable);
  if (!path) {
    Trace(L"[Agent] : Failed: %1!hs! environment variable not set.", kSocketVariable);
    return CompletePendingRequest(msg::AgentOperationFailed);
  }

  DropSocket();
  const auto address = MakeObject<VAddressUnix>();
  const SocketPointer socket = sockets_();
  SocketStatus status = msg::AgentOperationFailed;
  if (socket) status = address->FromString(path) ? socket->Create(address.Get()) : ENAMETOOLONG;
  if (status != 0) {
    Trace(L"[Agent] : Failed to create socket: %1", Describe(status));
    return CompletePendingRequest(status);
  }
  Trace(L"[Agent] : Connecting to agent...");
  socket_ = socket;
  socket->SetSink(this);
  socket->Connect(nullptr, address.Get());
}

void AgentClient::OnConnect(void*, SocketStatus status) {
  const auto self = AgentPointer::Retain(this);
  if (status != 0) {
    Trace(L"[Agent] : Failed to connect to agent: %1", Describe(status));
    DropSocket();
    return CompletePendingRequest(status);
  }
  isConnected_ = true;
  frames_.emplace(kLongestFrame);
  socket_->Read(nullptr, MakeObject<VBasicBuffer>(kReadSize).Get());
  CompletePendingRequest(0);
}

void AgentClient::Close() {
  const auto self = AgentPointer::Retain(this);
  // A quick server ends the log-in before the loop has had a turn to write the key to the agent. So
  // it is written here.
  if (std::exchange(pending_, Request::None) == Request::Add) {
    if (auto* selectable = dynamic_cast<ISelectable*>(socket_.Get())) selectable->OnCanWrite(-1);
  }
  DropSocket();
  sink_.Release();
}

void AgentClient::DropSocket() {
  isConnected_ = false;
  staleReplies_ = 0;
  if (const SocketPointer socket = std::move(socket_)) {
    socket->SetSink(nullptr);
    socket->Close();
  }
}

void AgentClient::OnConnectionLost() {
  DropSocket();
  CompletePendingRequest(msg::AgentOperationFailed);
}

// ---- Requests. ----

void AgentClient::RequestIdentities(AgentKeys keys) {
  SendRequest(Request::List, MakeListRequest(keys));
}

void AgentClient::AddIdentity(const PrivateKey& key, AgentKeys keys) {
  SendRequest(Request::Add, MakeAddRequest(key, keys));
}

void AgentClient::RemoveIdentity(const PublicKey& key, AgentKeys keys) {
  SendRequest(Request::Remove, MakeRemoveRequest(key, keys));
}

void AgentClient::Sign(const PublicKey& key, std::string_view algorithm, SSHPacket::Bytes data) {
  SendRequest(Request::Sign, MakeSignRequest(key, algorithm, data));
}

void AgentClient::RsaChallenge(const PublicKey& key, SSHPacket::Bytes sessionId,
                               SSHPacket::Bytes challenge) {
  SendRequest(Request::Challenge, MakeChallengeRequest(key, sessionId, challenge));
}

void AgentClient::SetPendingRequest(Request request) {
  if (pending_ != Request::None && isConnected_) ++staleReplies_;
  CompletePendingRequest(msg::AgentOperationFailed);
  pending_ = request;
}

void AgentClient::SendRequest(Request request, const SSHPacketPointer& message) {
  const auto self = AgentPointer::Retain(this);
  SetPendingRequest(request);
  if (!isConnected_ || !message) return CompletePendingRequest(msg::AgentOperationFailed);
  SSHPacket frame(0, message->IsSensitive());
  frame.PutPacket(*message);
  const auto buffer =
      MakeObject<VBasicBuffer>(frame.GetView().data(), frame.GetLength(), frame.IsSensitive());
  socket_->Write(nullptr, buffer.Get());
}

void AgentClient::OnWrite(void*, SocketStatus status, IBuffer*, uint64_t) {
  if (status == 0) return;
  const auto self = AgentPointer::Retain(this);
  DropSocket();
  CompletePendingRequest(status);
}

void AgentClient::CompletePendingRequest(uint32_t status, SSHPacket::Bytes result) {
  const Request request = std::exchange(pending_, Request::None);
  const auto sink = sink_;
  if (!sink) return;
  switch (request) {
    case Request::None:
      return;
    case Request::Connect:
      return sink->OnConnect(status);
    case Request::Add:
      return sink->OnIdentityAdded(status);
    case Request::Remove:
      return sink->OnIdentityRemoved(status);
    case Request::List:
      return sink->OnIdentity(status, nullptr);
    case Request::Sign:
      return sink->OnSignature(status == msg::AgentOperationFailed ? msg::AgentLacksKey : status,
                               result);
    case Request::Challenge:
      return sink->OnRsaResponse(status, result);
  }
}

// ---- Replies. ----

void AgentClient::OnRead(void*, SocketStatus status, IBuffer* buffer) {
  const auto self = AgentPointer::Retain(this);
  SSHPacket::Bytes data(static_cast<const uint8_t*>(buffer->GetData()), buffer->GetDataLength());
  if (status != 0 || data.empty()) {
    Trace(L"[Agent] : Read failed (or eof): %1", Describe(status));
    return OnConnectionLost();
  }
  Trace(L"[Agent] : Received %1!u! bytes of data", data.size());

  const SocketPointer socket = socket_;
  SSHPacket::Bytes frame;
  for (;;) {
    const FrameReader::Result result = frames_->Next(data, frame);
    if (result == FrameReader::Result::NeedsMore) break;
    if (result == FrameReader::Result::TooLong) {
      Trace(L"[Agent] : Failed: Invalid packet, packet length above 0x%1!08x!", kLongestFrame);
      return OnConnectionLost();
    }
    try {
      DispatchReply(SSHPacket::View(frame));
    } catch (const SSHPacketError&) {
      return OnConnectionLost();
    }
    if (socket_.Get() != socket.Get()) return;  // the sink has closed it
  }
  buffer->SetDataLength(0);
  socket->Read(nullptr, buffer);
}

void AgentClient::DispatchReply(SSHPacket reply) {
  if (staleReplies_ > 0) {
    --staleReplies_;
    return;
  }
  if (reply.GetRemaining() == 0) {
    Trace(L"[Agent] : Failed (bad packet, no type)");
    return OnFailure(reply);
  }
  uint8_t type;
  reply.GetByte(&type);
  const Reply* known = std::ranges::find(kReplies, type, &Reply::type);
  if (known == std::end(kReplies)) {
    Trace(L"[Agent] : Received unknown packet type: %1!u!", type);
    return OnFailure(reply);
  }
  Trace(L"[Agent] : Received %1!hs!", known->name);
  if (known->answers && known->answers != pending_) return OnFailure(reply);
  (this->*known->handle)(reply);
}

void AgentClient::OnSuccess(SSHPacket& reply) {
  const bool expectsMore = pending_ != Request::Add && pending_ != Request::Remove;
  if (expectsMore) {
    OnFailure(reply);
  } else {
    CompletePendingRequest(0);
  }
}

void AgentClient::OnFailure(SSHPacket&) {
  CompletePendingRequest(msg::AgentOperationFailed);
}

// Read whole before the sink hears of a key, so that a cut list still fails its request.
void AgentClient::OnIdentities(SSHPacket& reply) {
  const bool ssh1 = reply.GetMessageNumber() == SSH1_AGENT_RSA_IDENTITIES_ANSWER;
  std::vector<std::unique_ptr<PublicKey>> keys;
  uint32_t count;
  for (reply.GetUInt32(&count); count > 0; --count) {
    auto key = ReadIdentity(reply, ssh1 ? AgentKeys::SSH1 : AgentKeys::SSH2);
    if (key) keys.push_back(std::move(key));
  }
  pending_ = Request::None;
  const auto sink = sink_;
  if (!sink) return;
  for (const auto& key : keys) {
    sink->OnIdentity(0, key.get());
    if (!isConnected_) return;  // the sink has closed the client
  }
  sink->OnIdentity(msg::NoMoreFiles, nullptr);
}

void AgentClient::OnSignResponse(SSHPacket& reply) {
  SSHPacket::Bytes signature;
  reply.GetStringInPlace(&signature);
  CompletePendingRequest(0, signature);
}

void AgentClient::OnRsaResponse(SSHPacket& reply) {
  constexpr size_t kResponseSize = 16;
  SSHPacket::Bytes response;
  reply.GetBytesInPlace(&response, kResponseSize);
  CompletePendingRequest(0, response);
}

}  // namespace SSH2
