#include "Library/VUtils/net/VListenSocket.h"

#include <netinet/in.h>

#include <utility>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/messages/PlatformMessages.h"

// Descriptors or memory have run out. Another accept would fail at once, until some are freed.
static bool IsExhaustion(SocketStatus status) {
  return status == EMFILE || status == ENFILE || status == ENOBUFS || status == ENOMEM;
}

VListenSocket::VListenSocket(IListenSocketSink* owner, IInternetAddress* bindAddress,
                             const SocketFactory& socketFactory, VTimerQueue* timers)
    : owner_(VUnknownPointer<IListenSocketSink>::Retain(owner)),
      socket_(socketFactory()),
      bindAddress_(AddressPointer::Retain(bindAddress)),
      pause_(timers) {}

bool VListenSocket::Listen(int backlog) {
  socket_->SetListenSink(this);
  if (const SocketStatus status = StartListening(backlog)) {
    std::exchange(socket_, {})->Close();
    VSetLastError(status);
    return false;
  }
  PostAccept();
  return true;
}

SocketStatus VListenSocket::StartListening(int backlog) {
  if (const SocketStatus status = socket_->Create(bindAddress_.Get())) return status;
  const int on = 1;
  if (const SocketStatus status = SetOption(SO_REUSEADDR, &on, sizeof on, SOL_SOCKET)) {
    return status;
  }
  if (bindAddress_->GetFamily() == AF_INET6) {
    const int only = !servesIPv4Too_;
    const SocketStatus status = SetOption(IPV6_V6ONLY, &only, sizeof only, IPPROTO_IPV6);
    if (status != 0) return status;
  }
  if (const SocketStatus status = socket_->Bind(context_, bindAddress_.Get())) return status;
  return socket_->Listen(backlog);
}

void VListenSocket::PostAccept() {
  if (socket_) socket_->Accept(context_);
}

void VListenSocket::OnAccept(void* context, SocketStatus status, ISocket* socket,
                             IInternetAddress* local, IInternetAddress* peer) {
  const auto self = VUnknownPointer<VListenSocket>::Retain(this);
  const bool wasExhausted = std::exchange(exhausted_, IsExhaustion(status));
  if (const auto owner = owner_; owner && !(exhausted_ && wasExhausted)) {
    owner->OnAccept(context, status, socket, local, peer);
  }
  if (!socket_) return;
  if (exhausted_) {
    pause_.Set(1, [self] { self->PostAccept(); });
  } else {
    PostAccept();
  }
}

void VListenSocket::Close() {
  const auto self = VUnknownPointer<VListenSocket>::Retain(this);
  pause_.Cancel();
  // Without socket_, no further accept is posted.
  if (const SocketPointer socket = std::exchange(socket_, {})) socket->Close();
  owner_.Release();
  bindAddress_.Release();
}
