#include "server/tervoxd/channels/UserSockets.h"

#include "Library/VUtils/net/VSelectSocket.h"
#include "server/interfaces/ITervox.h"
#include "server/interfaces/RunAs.h"

SocketFactory GetUserSocketFactory(const UserPointer& user) {
  return [user] {
    const SocketPointer socket = GetServer()->GetSocketFactory()();
    dynamic_cast<VSelectSocket&>(*socket).SetRunAsOwner(
        [user](const std::function<void()>& step) { RunAsUser(*user, step); });
    return socket;
  };
}
