#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "ssh/packet/SSHPacket.h"

namespace SSH2 {

// The user of a channel: a session, a subsystem, a forwarded connection. A packet's read position
// is behind its fixed fields. Packets and data are valid only during the call; `holder` is the
// packet that the data lies in.
class IChannelSink : public IUnknown {
 public:
  virtual void OnWindowAdjust() = 0;  // more may be sent
  virtual void OnChannelReceive(SSHPacket::Bytes data, SSHPacket& holder) = 0;
  virtual void OnExtendedData(uint32_t type, SSHPacket::Bytes data, SSHPacket& holder) = 0;
  virtual void OnEof() = 0;
  // The peer's open: to be answered with ConfirmOpen or RejectOpen, at once or later.
  virtual void OnOpenRequest(SSHPacket& open) = 0;
  virtual void OnOpenConfirmation() = 0;
  virtual void OnOpenFailure(uint32_t message, const wchar_t* description,
                             const char* language) = 0;
  // The channel has ended. Message 0 as the reason is an orderly close.
  virtual void OnClose(const IReportMessageParams& reason) = 0;
  // Asked before OnClose when the peer closes first. True: the peer's CLOSE is answered only when
  // the sink calls IChannel::Close, because it still has data to deliver or a request to send.
  virtual bool DelaysClose() const { return false; }
  // Comes after OnClose if the close was delayed, once nothing more can be sent on the channel.
  virtual void OnChannelGone() {}
  // To be answered with SendSuccess or SendFailure, once.
  virtual void OnRequest(const char* name, bool wantReply, SSHPacket& packet) = 0;
  virtual void OnRequestFailure() = 0;  // to a request of ours
  virtual void OnRequestSuccess() = 0;

  // Short texts about both ends, for logs; empty where there is nothing to say.
  virtual VString GetDescription() const { return {}; }
  virtual VString GetPeerDescription() const { return {}; }  // no program calls this yet
  virtual VString GetChannelType() const = 0;
};

}  // namespace SSH2
