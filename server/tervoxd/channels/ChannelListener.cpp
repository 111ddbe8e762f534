#include "server/tervoxd/channels/ChannelListener.h"

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/channels/ChannelMessages.h"
#include "server/tervoxd/channels/UserSockets.h"

bool ChannelListener::Listen(IInternetAddress& address) {
  const auto socket = MakeObject<VListenSocket>(
      this, &address, GetUserSocketFactory(session_->GetUser()), GetTimerQueue());
  if (socket->Listen()) {
    sockets_.push_back(socket);
    return true;
  }
  const int error = errno;
  socket->Close();
  errno = error;
  return false;
}

void ChannelListener::Close() {
  for (const auto& socket : std::exchange(sockets_, {})) socket->Close();
}

void ChannelListener::OnAccept(void*, SocketStatus status, ISocket* socket, IInternetAddress*,
                               IInternetAddress* program) {
  if (status == msg::SocketClosed) return;
  if (status != 0) {
    return LogForSession(*session_, topic::kConnection, msg::ProgramNotAccepted,
                         ErrorText{static_cast<int>(status)});
  }
  if (session_->IsEnding()) return;  // without a connection there is no pump
  offer_(*MakeObject<SSH2::TcpChannel>(pump_, *this), *socket, *program);
}

void ChannelListener::OnOpenFailed(SSH2::TcpChannel&, uint32_t, const wchar_t* description) {
  LogForSession(*session_, topic::kConnection, msg::ProgramNotConnected, description);
}
