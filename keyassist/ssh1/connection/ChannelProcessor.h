#pragma once

#include <vector>

#include "keyassist/ssh1/connection/ConnectionService.h"
#include "ssh/connection/IChannelSink.h"

namespace SSH1 {

// The session or a forwarded connection, with the interface of an SSH-2 channel. SSH-1 has no
// windows, so both are kept here: the remote window limits the data in the transport's queue, and
// data beyond the local window stops the transport's input until the sink takes it.
//
// A forwarded connection has one message for both EOF and close. Each side sends it once and
// confirms that of its peer; data may come until the server has sent it.
class ChannelProcessor final : public VUnknown<SSH2::IChannelProcessor> {
 public:
  explicit ChannelProcessor(ConnectionService& service);

  // ---- The server's open, as the connection deals with it. ----
  void ReadOpen(SSHPacket& open);
  void OfferOpen(SSHPacket& open);  // to the sink, which answers it

  // ---- IChannelProcessor. ----
  bool OnPacket(SSHPacket& packet) override;
  void Abort(const IReportMessageParams& reason) override;

  // ---- IChannel. ----
  SSHPacketPointer Open(const char* type, uint32_t window, uint32_t maxPacket) override;
  void ConfirmOpen(uint32_t window, uint32_t maxPacket) override;
  void RejectOpen(SSH2::OpenFailure reason, const VReportMessageParams& text) override;

  uint32_t SendData(SSHPacket::Bytes data) override;
  uint32_t SendExtendedData(uint32_t, SSHPacket::Bytes data) override { return SendData(data); }
  SSHPacketPointer CreateDataPacket(uint32_t* length, uint32_t type) override;
  void ConsumeRemoteWindow(uint32_t bytes) override;
  // Takes messages of SSH-1, and two that sinks make for SSH-2: data is sent in the form of SSH-1,
  // and a channel request fails.
  void SendPacket(const SSH2::PacketPointer& packet) override;
  void SendEof() override;
  void SendSuccess(bool) override {}  // the server makes no requests that want a reply
  void SendFailure(bool) override {}
  void AdjustWindow(uint32_t bytes) override;

  void Close(bool detach, bool sendExitStatus) override;
  bool IsOpen() const override { return state_ == State::Open && !isEndSent_; }
  bool IsClosing() const override { return isEndSent_; }

  uint64_t GetBytesSent() const override { return bytesSent_; }
  uint64_t GetBytesReceived() const override { return bytesReceived_; }
  uint32_t GetLocalWindow() const override { return localWindow_; }
  uint32_t GetRemoteWindow() const override { return remoteWindow_; }
  uint32_t GetLocalMaxData() const override { return service_->GetMaxData(); }
  uint32_t GetRemoteMaxData() const override { return service_->GetMaxData(); }
  uint32_t GetLocalChannel() const override { return localChannel_; }
  uint32_t GetRemoteChannel() const override { return remoteChannel_; }

  void SetSink(SSH2::IChannelSink* sink) override { sink_ = sink; }
  SSH2::IChannelSink* GetSink() const override { return sink_.Get(); }

 private:
  using Self = VUnknownPointer<ChannelProcessor>;
  enum class State { Created, OpenReceived, OpenSent, Open, Finished };
  class DataMessage;

  bool IsSession() const { return localChannel_ == ConnectionService::kSessionNumber; }
  IPacketPump& GetPump() const { return service_->GetPacketPump(); }
  void OpenSession();
  bool OnOpenAnswer(SSHPacket& packet);

  void OnData(SSHPacket& packet);
  void Deliver(SSHPacket::Bytes& data, bool isStderr);
  void DeliverKept();
  void DropKept();

  SSHPacketPointer CreateMessage(Message number) const;
  void OnDataSent(uint32_t bytes);
  void TellSinkLater(void (SSH2::IChannelSink::*event)());

  void OnServerClose();
  void OnCloseConfirmation();
  void OnExitStatus(SSHPacket& packet);
  void EndWith(const IReportMessageParams& reason);
  void Finish();

  const VUnknownPointer<ConnectionService> service_;
  VUnknownPointer<SSH2::IChannelSink> sink_;
  State state_ = State::Created;
  uint32_t localChannel_ = 0, remoteChannel_ = 0;

  uint32_t localWindow_ = 0;
  std::vector<uint8_t> kept_;  // the rest of one message; input is held while there is any
  bool isKeptStderr_ = false;

  uint32_t remoteWindow_ = 16384;
  uint32_t uncredited_ = 0;  // sent by the transport, and not yet added to remoteWindow_

  bool isClosedHere_ = false;  // by Close, perhaps before the channel is open
  bool isEndSent_ = false, isEndConfirmed_ = false, hasServerEnded_ = false;
  uint64_t bytesSent_ = 0;
  uint64_t bytesReceived_ = 0;
};

}  // namespace SSH1
