#include "server/tervoxd/channels/AgentForwarding.h"

#include <sys/stat.h>
#include <unistd.h>

#include "CommonCrypto/RandomSource.h"
#include "Library/VUtils/net/VAddressUnix.h"
#include "server/interfaces/RunAs.h"
#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/channels/ChannelMessages.h"

AgentForwarding::AgentForwarding(IClientSession& session, SSH2::IPacketPump& pump)
    : session_(session),
      listener_(MakeObject<ChannelListener>(
          session, pump, [](SSH2::TcpChannel& channel, ISocket& socket, const IInternetAddress&) {
            channel.OpenAgent(socket);
          })) {}

std::unique_ptr<AgentForwarding> AgentForwarding::Start(IClientSession& session,
                                                        SSH2::IPacketPump& pump) {
  std::unique_ptr<AgentForwarding> forwarding(new AgentForwarding(session, pump));
  bool isListening = false;
  RunAsUser(*session.GetUser(),
            [&] { isListening = forwarding->MakeFolder() && forwarding->Listen(); });
  if (!isListening) return {};
  LogForSession(session, topic::kConnection, msg::AgentStarted, forwarding->path_);
  return forwarding;
}

bool AgentForwarding::MakeFolder() {
  constexpr int kTries = 256;
  const auto random = GetRandomSource();
  for (int i = 0; i < kTries && random; ++i) {
    uint32_t number;
    if (!random->GenerateBlock(reinterpret_cast<uint8_t*>(&number), sizeof number)) break;
    folder_.FormatMessage("/tmp/tervox-%1!08X!", number);
    if (mkdir(folder_.c_str(), 0700) == 0) return true;
  }
  folder_.Empty();
  LogForSession(session_, topic::kConnection, msg::AgentWithoutFolder);
  return false;
}

bool AgentForwarding::Listen() {
  path_.FormatMessage("%1/agent.%2!d!", folder_, getpid());
  const auto address = MakeObject<VAddressUnix>();
  address->FromString(path_.c_str());
  if (listener_->Listen(*address)) return true;
  LogForSession(session_, topic::kConnection, msg::AgentNotListening, path_, ErrorText());
  return false;
}

// Socket and folder are removed in the user's identity, as the user may have replaced the folder by
// a link to somebody else's.
AgentForwarding::~AgentForwarding() {
  listener_->Close();
  if (folder_.IsEmpty()) return;
  RunAsUser(*session_.GetUser(), [this] {
    unlink(path_.c_str());
    rmdir(folder_.c_str());
  });
}
