#pragma once

#include "Library/VUtils/objects/VUnknown.h"
#include "ssh/connection/IChannel.h"
#include "ssh/connection/IChannelSink.h"

// The base of a built-in subsystem that replaces a session channel's sink. Channel requests and the
// channel's end are forwarded to the previous sink. Face is IChannelSink or derives from it.
template <class Face>
class SubsystemSink : public VUnknown<Face> {
 protected:
  using SSHPacket = SSH2::SSHPacket;

  explicit SubsystemSink(const SSH2::IChannelProcessor& channel)
      : previousSink_(VUnknownPointer<SSH2::IChannelSink>::Retain(channel.GetSink())) {}

  void OnWindowAdjust() override {}
  void OnChannelReceive(SSHPacket::Bytes, SSHPacket&) override {}
  void OnExtendedData(uint32_t, SSHPacket::Bytes, SSHPacket&) override {}
  void OnEof() override {}
  void OnOpenRequest(SSHPacket&) override {}
  void OnOpenConfirmation() override {}
  void OnOpenFailure(uint32_t, const wchar_t*, const char*) override {}
  void OnClose(const IReportMessageParams& reason) override { previousSink_->OnClose(reason); }
  void OnRequest(const char* name, bool wantReply, SSHPacket& packet) override {
    previousSink_->OnRequest(name, wantReply, packet);
  }
  void OnRequestFailure() override { previousSink_->OnRequestFailure(); }
  void OnRequestSuccess() override { previousSink_->OnRequestSuccess(); }

 private:
  const VUnknownPointer<SSH2::IChannelSink> previousSink_;
};
