#include "server/daemon/DepartedClient.h"

#include <sys/socket.h>

#include "Library/VUtils/net/TcpState.h"
#include "Library/VUtils/net/VSelectSocket.h"

bool HasClientLeft(ISocket& socket, const ListenEntry& entry) {
  if (!HasPeerHungUp(socket)) return false;
  return !entry.servesOneSidedClients || !HasPeerSentData(socket);
}

void DismissClient(ISocket& socket, const VString& greeting) {
  const auto* const plain = dynamic_cast<VSelectSocket*>(&socket);
  if (plain && !greeting.IsEmpty()) {
    const int descriptor = plain->GetDescriptor();
    send(descriptor, greeting.c_str(), greeting.length(), MSG_DONTWAIT | MSG_NOSIGNAL);
    // If there were unread input, closing would reset the connection.
    constexpr size_t kAll = 1 << 30;
    recv(descriptor, nullptr, kAll, MSG_DONTWAIT | MSG_TRUNC);
  }
  socket.Close();
}
