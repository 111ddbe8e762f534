#pragma once

#include <map>

#include "keyassist/ssh1/transport/IPacketPump.h"
#include "ssh/connection/ChannelService.h"

namespace SSH1 {

class ChannelProcessor;

// What runs once the user is logged in. It agrees on the packet size and on compression, tells the
// transport's sink OnConnected, and then routes messages to channels: the connection's one session,
// which has number 0, and forwarded connections.
class ConnectionService final : public SSH2::ChannelService {
 public:
  static constexpr uint32_t kSessionNumber = 0;

  explicit ConnectionService(IPacketPump& pump);
  ~ConnectionService() override;

  // ChannelService
  SSH2::ChannelPointer CreateChannel() override;
  void Start() override;
  bool OnPacket(SSHPacket& packet) override;
  bool IsIdle() override;
  void OnTransportClosed(const IReportMessageParams& error) override;

  // ---- For the channels. ----
  IPacketPump& GetPacketPump() const { return pump_; }
  bool IsClosed() const { return isClosed_; }
  uint32_t GetMaxData() const;                 // of one message, either way
  bool AddSession(ChannelProcessor& channel);  // false: there has been one
  uint32_t AddChannel(ChannelProcessor& channel);
  void RemoveChannel(uint32_t number);

 private:
  enum class Stage { PacketSize, OptionalCompression, RequiredCompression, Interactive };

  void OnPreparationAnswer(bool isSuccess);
  void RequestCompression();
  void RefuseWithoutCompression();
  void BecomeInteractive();
  bool OnSessionMessage(SSHPacket& packet);
  void OnChannelOpen(const char* type, SSHPacket& open);
  bool OnChannelMessage(SSHPacket& packet);

  const SSH2::TransportPointer transport_;  // keeps `pump_` alive while a sink holds a channel
  IPacketPump& pump_;
  Stage stage_ = Stage::PacketSize;
  uint32_t maxPacketSize_ = 0;
  std::map<uint32_t, VUnknownPointer<ChannelProcessor>> channels_;
  bool hadSession_ = false;
  bool isStopping_ = false;
  bool isClosed_ = false;
};

}  // namespace SSH1
