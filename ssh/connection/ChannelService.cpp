#include "ssh/connection/ChannelService.h"

#include "ssh/packet/SshMessages.h"

namespace SSH2 {

static std::map<VString, ChannelSinkFactory>& GetProcessWideTypes(bool isServer) {
  static std::map<VString, ChannelSinkFactory> ofServers, ofClients;
  return isServer ? ofServers : ofClients;
}

void RegisterServerChannelType(const char* type, ChannelSinkFactory factory) {
  GetProcessWideTypes(/*isServer=*/true)[type] = std::move(factory);
}

void RegisterClientChannelType(const char* type, ChannelSinkFactory factory) {
  GetProcessWideTypes(/*isServer=*/false)[type] = std::move(factory);
}

void ClearChannelTypes() {
  for (const bool isServer : {false, true}) GetProcessWideTypes(isServer).clear();
}

void ChannelService::RegisterChannelType(const char* type, ChannelSinkFactory factory) {
  channelTypes_[type] = std::move(factory);
}

bool ChannelService::BindSink(const VString& type, IPacketPump& pump,
                              IChannelProcessor& channel) const {
  const auto& types =
      channelTypes_.empty() ? GetProcessWideTypes(pump.GetTransport().IsServer()) : channelTypes_;
  const auto found = types.find(type);
  return found != types.end() && found->second(pump.GetSink(), pump, channel);
}

VReportMessageParams ChannelService::DescribeLoss(const IReportMessageParams& error) {
  if (error.GetMessageId() == 0) return VReportMessageParams(msg::ChannelsLeftOpen);
  VReportMessageParams reason(msg::ChannelsLost);
  reason.AddFormattedInsert(L"%1!d!", error.GetMessageId());
  reason.AddInsert(error.GetSingleLineTextTrimmed());
  return reason;
}

}  // namespace SSH2
