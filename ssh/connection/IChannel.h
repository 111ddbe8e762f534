#pragma once

#include <string_view>

#include "Library/VUtils/system/VTime.h"
#include "ssh/packet/SSHPacket.h"

namespace SSH2 {

class IChannelSink;

// Why an open is refused.
enum class OpenFailure : uint32_t {
  AdministrativelyProhibited = 1,
  ConnectFailed = 2,
  UnknownChannelType = 3,
  ResourceShortage = 4,
};

inline constexpr uint32_t kExtendedDataStderr = 1;

// One channel, as its sink uses it. "Local" is this side, "remote" the peer. A call that the
// channel's state doesn't allow does nothing.
class IChannel : public IUnknown {
 public:
  // ---- Opening. ----
  // Begins an open of our own: the caller adds what belongs to the type and hands the message to
  // SendPacket. Null when the connection is gone, and for a channel of type "session" in SSH-1,
  // which needs no message: its sink hears the answer before this returns.
  virtual SSHPacketPointer Open(const char* type, uint32_t window, uint32_t maxPacket) = 0;
  // Answer the peer's open; only the first answer counts.
  virtual void ConfirmOpen(uint32_t window, uint32_t maxPacket) = 0;
  virtual void RejectOpen(OpenFailure reason, const VReportMessageParams& text) = 0;

  // ---- Sending. ----
  // Sends as much as the peer's window allows and returns how much that was; the rest is to be sent
  // after OnWindowAdjust. No data of channels appears in traces.
  virtual uint32_t SendData(SSHPacket::Bytes data) = 0;
  virtual uint32_t SendExtendedData(uint32_t type, SSHPacket::Bytes data) = 0;
  // Begins a data message (extended when `type` isn't 0). Lowers `*length` to what the peer's
  // window and packet size allow and deducts it from the window. The caller appends exactly that
  // many bytes as a string and calls SendPacket. Null when nothing may be sent.
  virtual SSHPacketPointer CreateDataPacket(uint32_t* length, uint32_t type) = 0;
  // For data messages that the caller makes without CreateDataPacket.
  virtual void ConsumeRemoteWindow(uint32_t bytes) = 0;
  virtual void SendPacket(const PacketPointer& packet) = 0;
  virtual void SendEof() = 0;
  virtual void SendSuccess(bool wantReply) = 0;  // to a request
  virtual void SendFailure(bool wantReply) = 0;
  // Lets the peer send that many bytes more.
  virtual void AdjustWindow(uint32_t bytes) = 0;

  // ---- Ending. ----
  // Sends CLOSE, as the first side or in answer to the peer's. With `detach` the sink is released
  // at once and gets no more calls. With `sendExitStatus`, an exit status of 0 is sent first.
  virtual void Close(bool detach, bool sendExitStatus) = 0;
  virtual bool IsOpen() const = 0;
  virtual bool IsClosing() const = 0;  // our CLOSE is sent, or no longer needed

  // ---- Facts. ----
  virtual uint64_t GetBytesSent() const = 0;      // no program calls this yet
  virtual uint64_t GetBytesReceived() const = 0;  // no program calls this yet
  virtual uint32_t GetLocalWindow() const = 0;
  virtual uint32_t GetRemoteWindow() const = 0;
  virtual uint32_t GetLocalMaxData() const = 0;  // of one message
  virtual uint32_t GetRemoteMaxData() const = 0;
  virtual uint32_t GetLocalChannel() const = 0;
  virtual uint32_t GetRemoteChannel() const = 0;

  virtual void SetSink(IChannelSink* sink) = 0;  // keeps a reference
  virtual IChannelSink* GetSink() const = 0;
};

// What the connection does with a channel.
class IChannelProcessor : public IChannel {
 public:
  virtual bool OnPacket(SSHPacket& packet) = 0;                // false: not a message of channels
  virtual void Abort(const IReportMessageParams& reason) = 0;  // the connection is gone
};

using ChannelPointer = VUnknownPointer<IChannelProcessor>;

}  // namespace SSH2
