#pragma once

#include "ssh/connection/IChannel.h"

// Sends exactly one reply to a channel request, if the client wants one: a failure, unless the
// handler has chosen otherwise.
class RequestReply {
 public:
  RequestReply(SSH2::IChannelProcessor& channel, bool isWanted)
      : channel_(SSH2::ChannelPointer::Retain(&channel)), isWanted_(isWanted) {}
  ~RequestReply() { Fail(); }
  RequestReply(const RequestReply&) = delete;
  RequestReply& operator=(const RequestReply&) = delete;

  bool IsWanted() const { return isWanted_; }
  void Succeed() { channel_->SendSuccess(std::exchange(isWanted_, false)); }
  void Fail() { channel_->SendFailure(std::exchange(isWanted_, false)); }
  void LeaveToSubsystem() { isWanted_ = false; }

 private:
  const SSH2::ChannelPointer channel_;
  bool isWanted_;
};
