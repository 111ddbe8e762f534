#include "ssh/connection/ConnectionService.h"

#include <algorithm>

#include "ssh/connection/ChannelProcessor.h"
#include "ssh/packet/ConnectionMessages.h"
#include "ssh/packet/PacketTrace.h"
#include "ssh/packet/RemoteIdentification.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/packet/TransportMessages.h"

namespace SSH2 {

// A channel takes memory before it carries anything. Few users ever need a hundred.
static constexpr size_t kMostPeerChannels = 1024;

// ---- Registries. ----

static std::map<VString, GlobalRequestHandler>& GetGlobalRequestHandlers() {
  static std::map<VString, GlobalRequestHandler> handlers;
  return handlers;
}

void RegisterGlobalRequestHandler(const char* name, GlobalRequestHandler handler) {
  GetGlobalRequestHandlers()[name] = std::move(handler);
}

void ClearConnectionRegistries() {
  GetGlobalRequestHandlers().clear();
  ClearChannelTypes();
}

// ---- Messages. ----

ConnectionService::ConnectionService(IPacketPump& pump) : pump_(pump) {}

ConnectionService::~ConnectionService() = default;

bool ConnectionService::OnPacket(SSHPacket& packet) {
  const uint8_t number = packet.GetMessageNumber();
  const bool isOfLogin = number >= kFirstServiceMessage && number < SSH_MSG_GLOBAL_REQUEST;
  if (isOfLogin) return true;  // ignored, as the log-in is over
  if (number > SSH_MSG_CHANNEL_OPEN && number <= SSH_MSG_CHANNEL_FAILURE) {
    OnChannelMessage(packet);
    return true;
  }
  switch (number) {
    case SSH_MSG_GLOBAL_REQUEST:
      OnGlobalRequest(packet);
      return true;
    case SSH_MSG_CHANNEL_OPEN:
      OnChannelOpen(packet);
      return true;
    case SSH_MSG_REQUEST_SUCCESS:
    case SSH_MSG_REQUEST_FAILURE:
      OnReply(packet);
      return true;
    default:
      return false;
  }
}

void ConnectionService::OnGlobalRequest(SSHPacket& request) {
  VString name;
  bool wantReply;
  request.GetString(name);
  request.GetBoolean(&wantReply);
  if (pump_.GetTransport().IsServer()) {
    const auto& handlers = GetGlobalRequestHandlers();
    const auto found = handlers.find(name);
    if (found != handlers.end()) return found->second(pump_.GetSink(), request, wantReply);
  }
  if (wantReply) pump_.SendPacket(SSHPacket::Message(SSH_MSG_REQUEST_FAILURE));
}

void ConnectionService::SendGlobalRequest(const SSHPacketPointer& request, IGlobalRequestSink* sink,
                                          uint64_t cookie) {
  if (isClosed_) {
    if (sink) sink->OnRequestFailure(nullptr, cookie);
    return;
  }
  if (sink) awaitedReplies_.push_back({VUnknownPointer<IGlobalRequestSink>::Retain(sink), cookie});
  pump_.SendPacket(request);
}

// Replies come in the order of the requests.
void ConnectionService::OnReply(SSHPacket& reply) {
  if (awaitedReplies_.empty()) return;
  const AwaitedReply awaited = std::move(awaitedReplies_.front());
  awaitedReplies_.pop_front();
  if (reply.GetMessageNumber() == SSH_MSG_REQUEST_SUCCESS) {
    awaited.sink->OnRequestSuccess(reply, awaited.cookie);
  } else {
    awaited.sink->OnRequestFailure(&reply, awaited.cookie);
  }
  ShutDownIfDone();
}

// ---- Channels. ----

ChannelPointer ConnectionService::CreateChannel() {
  return MakeObject<ChannelProcessor>(this);
}

static VReportMessageParams GetLimitMessage(size_t channels) {
  if (channels == 1) return VReportMessageParams(msg::OneChannelOnly);
  VReportMessageParams message(msg::ChannelLimitReached);
  message.AddFormattedInsert(L"%1!d!", channels);
  return message;
}

void ConnectionService::OnChannelOpen(SSHPacket& open) {
  const size_t channels = CountPeerChannels();
  ITransportConfig* config = pump_.GetConfig();
  const auto limit = static_cast<size_t>(config ? std::max(config->GetChannelLimit(), 0) : 0);
  const size_t most = limit > 0 ? limit : kMostPeerChannels;

  VString type;
  open.GetString(type);
  const VString shown = MakePrintable(type);
  pump_.Trace(kLevelEvents, L"RECV: CHANNEL_OPEN[%1!hs!]", shown);
  const auto channel = MakeObject<ChannelProcessor>(this);
  channel->ReadOpen(open);
  if (isStopping_) {
    return channel->RejectOpen(OpenFailure::AdministrativelyProhibited,
                               VReportMessageParams(msg::ConnectionClosing));
  }

  if (!BindSink(type, pump_, *channel)) {
    if (auto* observer = dynamic_cast<IUnsupportedChannelSink*>(pump_.GetSink())) {
      observer->OnUnsupportedChannel(shown.c_str());
    }
    return channel->RejectOpen(OpenFailure::UnknownChannelType,
                               VReportMessageParams(msg::ChannelTypeUnsupported).With(shown));
  }
  if (channels >= most) {
    pump_.Trace(kLevelDetails,
                L"Failing Remote channel open request due to maximum channel limitation");
    return channel->RejectOpenAndTellSink(OpenFailure::ConnectFailed, GetLimitMessage(channels));
  }
  channel->OfferOpen(open);
}

void ConnectionService::OnChannelMessage(SSHPacket& packet) {
  uint32_t number;
  packet.GetUInt32(&number);
  if (number < places_.size() && places_[number].channel) {
    const auto channel = places_[number].channel;
    channel->OnPacket(packet);
    return;
  }
  if (MayComeAfterClose(packet.GetMessageNumber())) return;
  VReportMessageParams error(msg::ChannelInvalid);
  error.AddFormattedInsert(L"%1!d!", number);
  pump_.Disconnect(DisconnectReason::ProtocolError, error);
  TracePayload(packet.GetView(), ChannelData::Hide, kLevelEvents, nullptr, pump_);
}

uint32_t ConnectionService::AddChannel(ChannelProcessor& channel, bool isFromPeer) {
  auto place = std::ranges::find_if(places_, [](const Place& place) { return !place.channel; });
  if (place == places_.end()) place = places_.insert(places_.end(), Place());
  place->channel = &channel;
  place->isFromPeer = isFromPeer;
  return static_cast<uint32_t>(place - places_.begin());
}

void ConnectionService::RemoveChannel(uint32_t number) {
  const auto channel = std::move(places_[number].channel);
  ShutDownIfDone();
}

size_t ConnectionService::CountPeerChannels() const {
  return std::ranges::count_if(
      places_, [](const Place& place) { return place.channel && place.isFromPeer; });
}

std::vector<VUnknownPointer<ChannelProcessor>> ConnectionService::GetProcessors() const {
  std::vector<VUnknownPointer<ChannelProcessor>> channels;
  for (const Place& place : places_) {
    if (place.channel) channels.push_back(place.channel);
  }
  return channels;
}

std::vector<ChannelPointer> ConnectionService::GetChannels() const {
  const auto channels = GetProcessors();
  return {channels.begin(), channels.end()};
}

// ---- The end. ----

bool ConnectionService::IsDone() const {
  return awaitedReplies_.empty() &&
         std::ranges::none_of(places_, [](const Place& place) { return bool(place.channel); });
}

void ConnectionService::ShutDownIfDone() {
  if (isStopping_ && !isClosed_ && IsDone()) pump_.CloseQuietly();
}

// Asked when the transport's owner wants to close, so all channels are closed here.
bool ConnectionService::IsIdle() {
  isStopping_ = true;
  for (const auto& channel : GetProcessors()) {
    channel->RejectOpenAndTellSink(OpenFailure::AdministrativelyProhibited,
                                   VReportMessageParams(msg::ConnectionClosing));
    channel->Close(/*detach=*/false, /*sendExitStatus=*/false);
  }
  return IsDone();
}

void ConnectionService::OnTransportClosed(const IReportMessageParams& error) {
  const auto self = VUnknownPointer<ConnectionService>::Retain(this);
  isClosed_ = true;

  const VReportMessageParams reason = DescribeLoss(error);
  for (const auto& channel : GetProcessors()) channel->Abort(reason);
  for (const AwaitedReply& awaited : std::exchange(awaitedReplies_, {})) {
    awaited.sink->OnRequestFailure(nullptr, awaited.cookie);
  }
}

}  // namespace SSH2
