#pragma once

#include "ssh/connection/ConnectionService.h"

namespace SSH2 {

// True for the messages that some clients still send from one thread when another has closed the
// channel. They can be ignored.
bool MayComeAfterClose(uint8_t messageNumber);

// One channel: its state, both windows and its messages. The connection holds it from the open
// until the peer can send nothing more for it, even when its sink has detached.
class ChannelProcessor final : public VUnknown<IChannelProcessor> {
 public:
  explicit ChannelProcessor(ConnectionService* service);  // null: there is no connection

  // ---- The peer's open, as the connection deals with it. ----
  void ReadOpen(SSHPacket& open);   // whose type has been read
  void OfferOpen(SSHPacket& open);  // to the sink, which answers it
  // Does nothing when the open was answered already.
  void RejectOpenAndTellSink(OpenFailure reason, const VReportMessageParams& text);

  // ---- IChannelProcessor. ----
  bool OnPacket(SSHPacket& packet) override;
  void Abort(const IReportMessageParams& reason) override;

  // ---- IChannel. ----
  SSHPacketPointer Open(const char* type, uint32_t window, uint32_t maxPacket) override;
  void ConfirmOpen(uint32_t window, uint32_t maxPacket) override;
  void RejectOpen(OpenFailure reason, const VReportMessageParams& text) override;

  uint32_t SendData(SSHPacket::Bytes data) override;
  uint32_t SendExtendedData(uint32_t type, SSHPacket::Bytes data) override;
  SSHPacketPointer CreateDataPacket(uint32_t* length, uint32_t type) override;
  void ConsumeRemoteWindow(uint32_t bytes) override;
  void SendPacket(const PacketPointer& packet) override;
  void SendEof() override;
  void SendSuccess(bool wantReply) override;
  void SendFailure(bool wantReply) override;
  void AdjustWindow(uint32_t bytes) override;

  void Close(bool detach, bool sendExitStatus) override;
  bool IsOpen() const override { return state_ == State::Open; }
  bool IsClosing() const override { return state_ >= State::CloseSent; }

  uint64_t GetBytesSent() const override { return bytesSent_; }
  uint64_t GetBytesReceived() const override { return bytesReceived_; }
  uint32_t GetLocalWindow() const override { return local_.window; }
  uint32_t GetRemoteWindow() const override { return remote_.window; }
  uint32_t GetLocalMaxData() const override { return local_.GetMaxData(); }
  uint32_t GetRemoteMaxData() const override { return remote_.GetMaxData(); }
  uint32_t GetLocalChannel() const override { return local_.channel; }
  uint32_t GetRemoteChannel() const override { return remote_.channel; }

  void SetSink(IChannelSink* sink) override { sink_ = sink; }
  IChannelSink* GetSink() const override { return sink_.Get(); }

 private:
  enum class State {
    Created,              // nothing was exchanged
    OpenReceived,         // the peer waits for an answer
    CloseWhileAnswering,  // the same, and the channel is to close once it is confirmed
    OpenSent,             // we wait for an answer
    CloseWhileOpening,    // the same, and the channel is to close once it is confirmed
    Open,
    PeerClosed,  // the peer's close was first
    CloseSent,   // ours was
    Closed,      // both were exchanged
    Finished,    // the connection has let go of it
  };

  // What one side announced.
  struct Side {
    uint32_t channel = 0;
    uint32_t window = 0;  // bytes that may be sent to this side
    uint32_t maxPacket = 0;

    uint32_t GetMaxData() const;
  };

  bool IsUnanswered() const;
  void ReadRemoteSide(SSHPacket& packet);
  void SetLocalSide(uint32_t window, uint32_t maxPacket);

  void OnOpenConfirmation(SSHPacket& packet);
  void OnOpenFailure(SSHPacket& packet);
  void OnWindowAdjust(SSHPacket& packet);
  void OnData(SSHPacket& packet);
  void OnEof();
  void OnClose();
  void OnRequest(SSHPacket& packet);
  SSHPacket::Bytes TakeFromLocalWindow(SSHPacket::Bytes data);

  SSHPacketPointer CreateMessage(uint8_t number) const;
  uint32_t Send(uint32_t type, SSHPacket::Bytes data);
  void SendReply(uint8_t number, bool wantReply);
  void SendClose(bool sendExitStatus);
  void Finish();

  IPacketPump* GetPump() const;  // null when the connection is gone
  template <class... Arguments>
  void Trace(int level, const wchar_t* format, const Arguments&... arguments) const {
    if (IPacketPump* pump = GetPump()) pump->Trace(level, format, arguments...);
  }

  VUnknownPointer<ConnectionService> service_;
  VUnknownPointer<IChannelSink> sink_;
  State state_ = State::Created;
  Side local_, remote_;
  size_t unansweredRequests_ = 0;  // of the peer
  bool isEofSent_ = false;
  bool isCloseDelayed_ = false;  // by the sink
  uint64_t turn_ = 0;            // see IPacketPump::SendInTurn
  uint64_t bytesSent_ = 0;
  uint64_t bytesReceived_ = 0;
};

}  // namespace SSH2
