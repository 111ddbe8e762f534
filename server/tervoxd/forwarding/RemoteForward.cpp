#include "server/tervoxd/forwarding/RemoteForward.h"

#include <cassert>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "server/interfaces/LogTopics.h"
#include "server/interfaces/RunAs.h"
#include "server/interfaces/ServerMessages.h"
#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/channels/UserSockets.h"
#include "server/tervoxd/forwarding/ForwardingMessages.h"
#include "server/tervoxd/forwarding/PortForwarding.h"

bool RemoteForward::Listen(const std::vector<AddressPointer>& addresses, uint16_t port) {
  assert(GetImpersonatedUser());
  port_ = port;  // 0: the system chooses it at the first address
  for (const AddressPointer& address : addresses) ListenAt(*address);
  return !listeners_.empty();
}

void RemoteForward::ListenAt(IInternetAddress& address) {
  address.SetPort(port_);
  const auto listener = MakeObject<VListenSocket>(
      this, &address, GetUserSocketFactory(session_->GetUser()), GetTimerQueue());
  // An empty host stands for "::" and "0.0.0.0". As each has its own listener, that of "::" must
  // leave IPv4 to the other.
  listener->SetServesIPv4Too(!host_.IsEmpty());
  AddressPointer local;
  if (listener->Listen() && listener->GetLocalAddress(local.Receive())) {
    port_ = local->GetPort();
    listeners_.push_back(listener);
    return LogForSession(*session_, topic::kForward, msg::RemoteForwardBound,
                         local->ToString(true));
  }
  const int error = errno;
  listener->Close();
  errno = error;
}

void RemoteForward::Close() {
  for (const auto& listener : std::exchange(listeners_, {})) listener->Close();
}

void RemoteForward::OnAccept(void*, SocketStatus status, ISocket* socket, IInternetAddress*,
                             IInternetAddress* peer) {
  if (status == msg::SocketClosed) return;
  if (status != 0) {
    VReportMessageParams message(msg::AcceptFailed);
    message.AddFormattedInsert(L"%1!u!", status);
    message.AddMessageInsert(status);
    return LogForSession(*session_, topic::kConnection, message);
  }
  const auto channel = MakeObject<SSH2::TcpChannel>(pump_, *this);
  ApplyForwardingSettings(*channel);
  channel->OpenForwardedTcpip(*socket, host_, port_, *peer);
}

void RemoteForward::OnOpenFailed(SSH2::TcpChannel& channel, uint32_t message,
                                 const wchar_t* description) {
  LogForSession(*session_, topic::kForward, msg::RemoteForwardRefused, channel.GetDescription(),
                VReportMessageParams(message).GetSingleLineTextTrimmed(), description);
}
