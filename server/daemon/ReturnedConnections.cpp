#include "server/daemon/ReturnedConnections.h"

#include <sys/socket.h>
#include <unistd.h>

#include <cstring>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/net/VSelectSocket.h"

namespace {

// One message: the context, and with it the descriptor.
struct Message {
  Message() {
    header.msg_iov = &content;
    header.msg_iovlen = 1;
    header.msg_control = control;
    header.msg_controllen = sizeof control;
  }

  void* context = nullptr;
  iovec content = {&context, sizeof context};
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
  msghdr header = {};
};

class Receiver final : public VUnknown<ISelectable> {
 public:
  explicit Receiver(IListenSocketSink& sink) : sink_(sink) {}

 private:
  void OnCanRead(int fd) override {
    Message message;
    if (recvmsg(fd, &message.header, MSG_CMSG_CLOEXEC) != sizeof message.context) return;
    const cmsghdr* const part = CMSG_FIRSTHDR(&message.header);
    if (!part) return;  // no descriptor was free
    int descriptor;
    memcpy(&descriptor, CMSG_DATA(part), sizeof descriptor);

    const auto socket = MakeObject<VSelectSocket>(GetSelector());
    AddressPointer local, client;
    if (!socket->Adopt(descriptor) || socket->GetLocalAddress(local.Receive()) != 0 ||
        socket->GetPeerAddress(client.Receive()) != 0) {
      return socket->Close();  // the client has left
    }
    sink_.OnAccept(message.context, 0, socket.Get(), local.Get(), client.Get());
  }
  void OnCanWrite(int) override {}

  IListenSocketSink& sink_;
};

}  // namespace

bool ReturnedConnections::Await(IListenSocketSink& sink) {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0, ends) != 0) {
    return false;
  }
  receiver_ = ends[0];
  sender_ = ends[1];
  if (!GetSelector()->Register(receiver_, MakeObject<Receiver>(sink).Get())) return false;
  GetSelector()->SetWriteInterest(receiver_, false);
  return true;
}

void ReturnedConnections::StopAwaiting() {
  GetSelector()->Unregister(receiver_);
  close(receiver_);
}

bool ReturnedConnections::Return(ISocket& connection, void* context) {
  const auto* const socket = dynamic_cast<VSelectSocket*>(&connection);
  if (!socket) return false;
  Message message;
  message.context = context;
  cmsghdr* const part = CMSG_FIRSTHDR(&message.header);
  part->cmsg_level = SOL_SOCKET;
  part->cmsg_type = SCM_RIGHTS;
  part->cmsg_len = CMSG_LEN(sizeof(int));
  const int descriptor = socket->GetDescriptor();
  memcpy(CMSG_DATA(part), &descriptor, sizeof descriptor);
  return sendmsg(sender_, &message.header, MSG_NOSIGNAL) != -1;
}
