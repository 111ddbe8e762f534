#pragma once

#include <deque>
#include <optional>
#include <vector>

#include "ssh/connection/IChannel.h"
#include "ssh/connection/IChannelSink.h"
#include "ssh/packet/FrameReader.h"
#include "ssh/transport/IPacketPump.h"

namespace SSH2 {

// Takes the records out of a channel's bytes: each is a uint32 length and what it counts. One that
// turns out unreadable (SSHPacketError) ends the channel.
class IPacketChannelSink : public IChannelSink {
 public:
  // One whole record, its length included, to be read from its start.
  virtual void OnPacket(SSHPacket& record) = 0;

  // Large records may be taken as they arrive, without being gathered: asked with the record's
  // first bytes. What follows them comes in pieces, which last for the call.
  virtual bool IsStreamed(SSHPacket&) { return false; }
  virtual void OnStreamHeader(SSHPacket&) {}
  virtual void OnStreamData(SSHPacket::Bytes, SSHPacket& /*holder*/) {}
  virtual void OnStreamEnd() {}
};

// A channel that carries records: the SFTP protocol and the managing of public keys. It stands
// between the channel and the sink, which hears through it of everything but data and the peer's
// EOF: the channel closes by itself when that came and all is read, answered and sent.
//
// A sink that pauses its input holds the peer back: what isn't read isn't acknowledged. Input also
// waits while much is unsent, so a peer may ask for more than it takes.
class PacketChannel final : public VUnknown<IChannelSink> {
 public:
  // On an open channel, or on one to be opened through GetChannel.
  PacketChannel(IPacketPump& pump, IChannelProcessor& channel, bool closesWithExitStatus);

  void SetSink(IPacketChannelSink* sink);  // keeps a reference until the channel is closed
  // Records are offered to IsStreamed once so many of their bytes are there.
  void EnableStreaming(size_t headerSize);
  IChannel* GetChannel() const { return channel_.Get(); }  // null once it is closed

  // Sends a record that begins with room for its length.
  void QueuePacket(SSHPacketPointer record);
  size_t GetQueuedBytes() const { return unsent_; }  // not sent yet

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
  void OnSent(size_t bytes);

  bool CanRead() const;
  bool HasUnread() const { return !kept_.empty() || streamLeft_ == 0; }
  void Keep(SSHPacket::Bytes data);
  void ReadKept();
  void Read(SSHPacket::Bytes& data, SSHPacket& holder);
  bool ReadNext(SSHPacket::Bytes& data, SSHPacket& holder);
  bool ReadStream(SSHPacket::Bytes& data, SSHPacket& holder);
  bool Peek(SSHPacket::Bytes& data, size_t size, SSHPacket::Bytes& start);
  void OnInvalidRecord();
  void FinishReading();
  void Acknowledge();

  IPacketPump& pump_;
  VUnknownPointer<IChannelProcessor> channel_;
  VUnknownPointer<IPacketChannelSink> sink_;
  const bool closesWithExitStatus_;

  // Output.
  std::deque<SSHPacketPointer> queue_;
  size_t sentOfFirst_ = 0;
  size_t unsent_ = 0;  // with what the transport has, but has yet to write

  // Input.
  FrameReader records_;
  size_t headerSize_ = 0;                  // 0: nothing is streamed
  bool wasOffered_ = false;                // the record that begins was, and isn't streamed
  std::optional<size_t> streamLeft_;       // of the record that is; 0: its end is to be told
  std::deque<std::vector<uint8_t>> kept_;  // what came while input had to wait
  size_t readOfFirst_ = 0;
  uint32_t consumed_ = 0;  // and not acknowledged
  bool isPaused_ = false;
  bool isReading_ = false;

  // The end.
  bool hasEof_ = false;
  bool isClosing_ = false;                      // by this side
  std::optional<VReportMessageParams> reason_;  // of the close
  bool isClosed_ = false;
};

}  // namespace SSH2
