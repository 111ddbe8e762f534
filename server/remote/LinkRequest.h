#pragma once

#include "server/vfs/Status.h"
#include "ssh/sftp/client/SftpChannel.h"

// Makes one link through an SFTP channel of its own, in version 6. In older versions some servers
// take the link's two names in the opposite order, or make no hard links. Fails where the server
// has no such version. The paths are in UTF-8.
class LinkRequest final : public VUnknown<SSH2::ISftpChannelSink> {
 public:
  LinkRequest(const VString& link, const VString& target, bool symbolic, StatusCompletion done);

  void Send(SSH2::IPacketPump& pump);

 private:
  void OnReady() override;
  void OnChannelClosed(const VReportMessageParams& error) override;
  void Finish(const Status& status);

  VString link_, target_;
  const bool symbolic_;
  StatusCompletion done_;  // empty once it was called
  SSH2::SftpChannelPointer channel_;
};
