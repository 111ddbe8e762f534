#pragma once

#include <deque>
#include <optional>
#include <vector>

#include "Library/VUtils/loop/Deadline.h"
#include "ssh/connection/ConsumedData.h"
#include "ssh/connection/IChannelSink.h"
#include "ssh/packet/FrameReader.h"
#include "ssh/transport/IPacketPump.h"

namespace SSH2 {

// Receives a channel's records: a uint32 length, then that many bytes. An SSHPacketError thrown
// from here closes the channel.
class IPacketChannelSink : public IChannelSink {
 public:
  // One whole record, its length included, to be read from its start.
  virtual void OnPacket(SSHPacket& record) = 0;

  // Called with a record's first bytes. After true, the rest is not gathered but passed on in
  // pieces as it arrives; each is valid during the call.
  virtual bool IsStreamed(SSHPacket&) { return false; }
  virtual void OnStreamHeader(SSHPacket&) {}
  virtual void OnStreamData(SSHPacket::Bytes, SSHPacket& /*holder*/) {}
  virtual void OnStreamEnd() {}
};

// Follows one queued record.
class IQueueProgress : public IUnknown {
 public:
  virtual bool OnStarting() = 0;  // it is the next to be sent; false drops it
  virtual void OnSent() = 0;      // the transport has been handed one more piece of it
};

// Frames records on a channel, for SFTP and the public-key subsystem. It is the channel's sink and
// forwards all callbacks to its own sink except data and EOF: after the peer's EOF it closes the
// channel once every record has been delivered and every reply sent.
//
// Input stops while the sink has paused it, has deferred a thousand replies, or several MiB are
// unsent. The peer may send more only for delivered bytes, so the window bounds the backlog.
//
// When the channel closes, the backlog is still delivered, for two seconds at most. If the peer
// wasn't reading its replies, the backlog is dropped.
class PacketChannel final : public VUnknown<IChannelSink> {
 public:
  // Enough for an access list of 1,500 entries. It isn't more, as a peer may leave a record
  // unfinished in each of 1,024 channels.
  static constexpr uint32_t kLongestRecord = 64 * 1024;

  // On an open channel, or on one to be opened through GetChannel. A record from the peer that is
  // longer than `longestRecord` and isn't streamed closes it.
  PacketChannel(IPacketPump& pump, IChannelProcessor& channel, bool closesWithExitStatus,
                uint32_t longestRecord = kLongestRecord);

  void SetSink(IPacketChannelSink* sink);  // keeps a reference until the channel is closed
  // Records are offered to IsStreamed once their first `headerSize` bytes are there.
  void EnableStreaming(size_t headerSize);
  // After 100 ms of the sink's work, input waits for the next turn of the event loop, so that a
  // long backlog can't keep the process from its signals, timers and other channels.
  void EnableYielding(VTimerQueue* timers) { yield_.emplace(timers); }
  IChannel* GetChannel() const { return channel_.Get(); }  // null once it is closed

  // Sends a record; its first four bytes are overwritten with its length.
  void QueuePacket(SSHPacketPointer record, IQueueProgress* progress = nullptr);
  size_t GetQueuedBytes() const { return unsent_; }  // not sent yet
  // Announces a reply that is queued after the replies to later records. The peer's EOF doesn't
  // close the channel before this reply.
  void DeferReply() { ++deferred_; }
  void EndDeferral();  // the reply has been queued

  void PauseInput() { isPaused_ = true; }
  void ResumeInput();

  void Close(bool sendExitStatus);

 private:
  // IChannelSink
  void OnWindowAdjust() override;
  void OnChannelReceive(SSHPacket::Bytes data, SSHPacket& holder) override;
  void OnExtendedData(uint32_t type, SSHPacket::Bytes data, SSHPacket& holder) override;
  void OnEof() override;
  void OnOpenRequest(SSHPacket& open) override;
  void OnOpenConfirmation() override;
  void OnOpenFailure(uint32_t message, const wchar_t* description, const char* language) override;
  void OnClose(const IReportMessageParams& reason) override;
  void OnRequest(const char* name, bool wantReply, SSHPacket& packet) override;
  void OnRequestFailure() override;
  void OnRequestSuccess() override;
  VString GetDescription() const override;
  VString GetPeerDescription() const override;
  VString GetChannelType() const override;

  class DataMessage;

  void Flush();
  bool StartFirst();
  void OnSent(size_t bytes);

  bool CanRead() const;
  bool HasUnread() const { return !kept_.empty() || streamLeft_ == 0; }
  void Keep(SSHPacket::Bytes data);
  void ReadKept();
  void Read(SSHPacket::Bytes& data, SSHPacket& holder);
  bool ReadNext(SSHPacket::Bytes& data, SSHPacket& holder);
  bool ReadStream(SSHPacket::Bytes& data, SSHPacket& holder);
  bool Peek(SSHPacket::Bytes& data, size_t size, SSHPacket::Bytes& start);
  void CountWork(VFileTime start);
  void Yield();
  bool IsYielding() const { return yield_ && yield_->IsSet(); }
  void EndYield();
  void OnInvalidRecord();
  void FinishReading();
  void Acknowledge();

  IPacketPump& pump_;
  VUnknownPointer<IChannelProcessor> channel_;
  VUnknownPointer<IPacketChannelSink> sink_;
  const bool closesWithExitStatus_;

  // Output.
  struct Queued {
    SSHPacketPointer record;
    VUnknownPointer<IQueueProgress> progress;
    bool isStarted = false;
  };
  std::deque<Queued> queue_;
  bool isAskingProgress_ = false;
  size_t sentOfFirst_ = 0;
  size_t unsent_ = 0;  // includes the transport's own queue
  size_t deferred_ = 0;

  // Input.
  const uint32_t longestRecord_;
  FrameReader records_;
  size_t headerSize_ = 0;                  // 0: nothing is streamed
  bool wasOffered_ = false;                // IsStreamed has declined the current record
  std::optional<size_t> streamLeft_;       // of the streamed record; at 0, OnStreamEnd is due
  std::deque<std::vector<uint8_t>> kept_;  // the backlog
  size_t readOfFirst_ = 0;
  ConsumedData consumed_;
  bool isPaused_ = false;
  bool isReading_ = false;
  uint64_t workTime_ = 0;          // in the sink, since the last yield or the close
  std::optional<Deadline> yield_;  // set while input waits for the loop

  // The end.
  bool hasEof_ = false;
  bool isClosing_ = false;                      // by this side
  std::optional<VReportMessageParams> reason_;  // of the close
  bool isClosed_ = false;
  bool dropsInput_ = false;
};

}  // namespace SSH2
