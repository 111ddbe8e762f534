#pragma once

#include <deque>

#include "ssh/connection/IChannel.h"
#include "ssh/connection/IChannelSink.h"
#include "ssh/transport/IPacketPump.h"

namespace SSH2 {

// Takes the records out of a channel's bytes: each is a uint32 length and what it counts.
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
// A sink that pauses its input holds the peer back: what isn't read isn't acknowledged.
class PacketChannel final : public VUnknown<IChannelSink> {
 public:
  // On an open channel, or on one to be opened through GetChannel.
  PacketChannel(IPacketPump& pump, IChannelProcessor& channel, bool closesWithExitStatus);
  ~PacketChannel() override;

  void SetSink(IPacketChannelSink* sink);  // keeps a reference until the channel is closed
  // Records are offered to IsStreamed once so many of their bytes are there.
  void EnableStreaming(size_t headerSize);
  IChannel* GetChannel() const;  // null once it is closed

  // Sends a record that begins with room for its length.
  void QueuePacket(SSHPacketPointer record);
  size_t GetQueuedBytes() const;  // not sent yet

  void PauseInput();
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
};

}  // namespace SSH2
