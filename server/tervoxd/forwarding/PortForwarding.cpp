#include "server/tervoxd/forwarding/PortForwarding.h"

#include <algorithm>

#include "config/ServerConfig.h"
#include "server/tervoxd/forwarding/LocalForward.h"
#include "server/tervoxd/forwarding/RemoteForwards.h"
#include "ssh/connection/ConnectionService.h"

static RemoteForwards& GetForwards(SSH2::ITransportSink* session) {
  return dynamic_cast<IPortForwarder&>(*session).GetRemoteForwards();
}

void RegisterPortForwarding() {
  SSH2::RegisterServerChannelType("direct-tcpip", CreateLocalForward);
  SSH2::RegisterGlobalRequestHandler(
      "tcpip-forward", [](SSH2::ITransportSink* session, SSH2::SSHPacket& request, bool wantReply) {
        GetForwards(session).Add(request, wantReply);
      });
  SSH2::RegisterGlobalRequestHandler(
      "cancel-tcpip-forward",
      [](SSH2::ITransportSink* session, SSH2::SSHPacket& request, bool wantReply) {
        GetForwards(session).Cancel(request, wantReply);
      });
}

void ApplyForwardingSettings(SSH2::TcpChannel& channel) {
  const auto config = GetServerConfig();
  channel.SetWindowSize(config->PortForwardReceiveWindow);
  channel.SetMaxPacketSize(
      static_cast<uint16_t>(std::min<uint32_t>(config->PortForwardMaxPacket, UINT16_MAX)));
  channel.SetReadBufferCount(config->PortForwardBufferCount);
  channel.SetReadBufferSize(config->PortForwardBufferSize);
}
