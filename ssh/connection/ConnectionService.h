#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <vector>

#include "ssh/connection/ChannelService.h"
#include "ssh/connection/IChannelSink.h"

namespace SSH2 {

class ChannelProcessor;

// Answers a global request, read from after its want-reply flag.
using GlobalRequestHandler =
    std::function<void(ITransportSink* session, SSHPacket& request, bool wantReply)>;

// Process-wide, filled while a program starts. The later of two entries for a name counts.
void RegisterGlobalRequestHandler(const char* name, GlobalRequestHandler handler);  // of servers
void ClearConnectionRegistries();  // the channel types too

// Receives the reply to a global request of ours.
class IGlobalRequestSink : public IUnknown {
 public:
  virtual void OnRequestSuccess(SSHPacket& reply, uint64_t cookie) = 0;
  virtual void OnRequestFailure(SSHPacket* reply, uint64_t cookie) = 0;  // null: it never came
};

// Optional for a transport's sink: reports opens of channel types that aren't registered.
class IUnsupportedChannelSink {
 public:
  virtual ~IUnsupportedChannelSink() = default;
  virtual void OnUnsupportedChannel(const char* type) = 0;
};

// What runs once the user is logged in: the channels of one connection and its global requests.
class ConnectionService final : public ChannelService {
 public:
  explicit ConnectionService(IPacketPump& pump);
  ~ConnectionService() override;

  // `request` is the whole message. Pass a sink exactly when it wants a reply. No program calls
  // this yet.
  void SendGlobalRequest(const SSHPacketPointer& request, IGlobalRequestSink* sink,
                         uint64_t cookie);

  std::vector<ChannelPointer> GetChannels() const;  // those in use, by number
  IPacketPump& GetPacketPump() const { return pump_; }
  bool IsClosed() const { return isClosed_; }  // the transport is gone, and the pump with it

  // ChannelService
  ChannelPointer CreateChannel() override;
  void Start() override {}
  bool OnPacket(SSHPacket& packet) override;
  bool IsIdle() override;
  void OnTransportClosed(const IReportMessageParams& error) override;

 private:
  friend class ChannelProcessor;

  // A channel's number is its index in places_.
  struct Place {
    VUnknownPointer<ChannelProcessor> channel;
    bool isFromPeer = false;
  };
  struct AwaitedReply {
    VUnknownPointer<IGlobalRequestSink> sink;
    uint64_t cookie;
  };

  uint32_t AddChannel(ChannelProcessor& channel, bool isFromPeer);
  void RemoveChannel(uint32_t number);

  void OnGlobalRequest(SSHPacket& request);
  void OnReply(SSHPacket& reply);
  void OnChannelOpen(SSHPacket& open);
  void OnChannelMessage(SSHPacket& packet);
  size_t CountPeerChannels() const;
  std::vector<VUnknownPointer<ChannelProcessor>> GetProcessors() const;
  bool IsDone() const;
  void ShutDownIfDone();

  IPacketPump& pump_;
  std::vector<Place> places_;
  std::deque<AwaitedReply> awaitedReplies_;
  bool isStopping_ = false;
  bool isClosed_ = false;
};

// A channel for an open of our own.
ChannelPointer CreateChannelProcessor(IPacketPump& pump);

}  // namespace SSH2
