#pragma once

#include <memory>

#include "Library/VUtils/log/VersionText.h"
#include "server/tervoxd/channels/SubsystemSink.h"
#include "server/tervoxd/scp/ScpClient.h"
#include "server/vfs/VirtualFileSystem.h"
#include "ssh/transport/IPacketPump.h"

class ScpTransfer;

// Serves the command «scp» in session channels, with the files that the session's user may see.
// Called while the daemon starts.
void RegisterScpCommand();

namespace Interface {
class ScpSubsystem : public SSH2::IChannelSink, public SSH2::IPacketSender {};
}  // namespace Interface

// One run of the command: the server's end of the scp (rcp) protocol.
class ScpSubsystem final : public SubsystemSink<Interface::ScpSubsystem> {
 public:
  ScpSubsystem(IClientSession& session, SSH2::IPacketPump& pump, SSH2::IChannelProcessor& channel);
  ~ScpSubsystem() override;

  // If the command can't be served, tells the client why and ends the channel.
  void Start(const VUnicodeString& commandLine);

 private:
  // IChannelSink
  void OnWindowAdjust() override;
  void OnChannelReceive(SSHPacket::Bytes data, SSHPacket& holder) override;
  void OnEof() override;
  void OnClose(const IReportMessageParams& reason) override;
  VString GetDescription() const override { return "scp-subsystem"; }
  VString GetPeerDescription() const override { return "scp-subsystem"; }
  VString GetChannelType() const override { return "scp@" VENDOR_DOMAIN; }

  void OnPacketSent(SSHPacket* packet, uint64_t size) override;

  bool SetUpRoots();

  const SessionPointer session_;
  SSH2::IPacketPump& pump_;
  ScpClient client_;
  const VUnknownPointer<VirtualFileSystem> files_;
  std::unique_ptr<ScpTransfer> transfer_;  // once the command is understood
};
