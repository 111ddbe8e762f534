#pragma once

#include <functional>
#include <map>

#include "ssh/connection/IChannel.h"
#include "ssh/transport/Service.h"

namespace SSH2 {

// Makes the sink of a channel that the peer opens, and binds it with IChannel::SetSink. Returns
// null for a channel that isn't wanted.
using ChannelSinkFactory = std::function<VUnknownPointer<IUnknown>(
    ITransportSink* session, IPacketPump& pump, IChannelProcessor& channel)>;

// Process-wide, filled while a program starts. The later of two entries for a name counts.
void RegisterServerChannelType(const char* type, ChannelSinkFactory factory);
// No program calls this yet.
void RegisterClientChannelType(const char* type, ChannelSinkFactory factory);
void ClearChannelTypes();

// A service that carries channels, in either version of the protocol.
class ChannelService : public Service {
 public:
  virtual ChannelPointer CreateChannel() = 0;  // for an open of our own
  // For this connection alone. Once it has a type of its own, the process-wide ones don't count.
  // No program calls this yet.
  void RegisterChannelType(const char* type, ChannelSinkFactory factory);

 protected:
  // Gives a channel that the peer opens its sink. False: it isn't wanted.
  bool BindSink(const VString& type, IPacketPump& pump, IChannelProcessor& channel) const;
  // What channels hear when the transport has closed with this error.
  static VReportMessageParams DescribeLoss(const IReportMessageParams& error);

 private:
  std::map<VString, ChannelSinkFactory> channelTypes_;
};

}  // namespace SSH2
