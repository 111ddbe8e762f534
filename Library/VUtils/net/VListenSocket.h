#pragma once

#include "Library/VUtils/loop/Deadline.h"
#include "Library/VUtils/net/ISocket.h"
#include "Library/VUtils/objects/VUnknown.h"

// A listening socket for one bind address that keeps an accept posted and hands every connection to
// its owner. Running out of descriptors or memory is reported once and pauses it for a second at a
// time. Everything happens on the loop's thread.
class VListenSocket final : public VUnknown<IListenSocketSink> {
 public:
  // `timers` serves the pause.
  VListenSocket(IListenSocketSink* owner, IInternetAddress* bindAddress,
                const SocketFactory& socketFactory, VTimerQueue* timers);

  // The owner's value, passed to Bind and with every OnAccept.
  void SetContext(void* context) { context_ = context; }

  // A wildcard IPv6 socket that serves IPv4 clients too: they arrive with their IPv4 addresses.
  // Else an IPv6 socket serves IPv6 only, so that "0.0.0.0" and "::" can stand side by side.
  void SetServesIPv4Too(bool on) { servesIPv4Too_ = on; }

  // False with the status of the failed step as the last error; the object has no socket then, and
  // only Close may follow.
  bool Listen(int backlog = 128);
  SocketStatus SetOption(int option, const void* value, socklen_t length, int level) {
    return socket_->SetOption(option, value, length, level);
  }
  bool GetLocalAddress(IInternetAddress** out) { return socket_->GetLocalAddress(out) == 0; }
  void Close();  // the pending accept completes with an error

 private:
  void OnAccept(void* context, SocketStatus status, ISocket* socket, IInternetAddress* local,
                IInternetAddress* peer) override;

  SocketStatus StartListening(int backlog);
  void PostAccept();

  VUnknownPointer<IListenSocketSink> owner_;  // until Close
  SocketPointer socket_;
  AddressPointer bindAddress_;
  Deadline pause_;
  void* context_ = nullptr;
  bool servesIPv4Too_ = false;
  bool exhausted_ = false;
};
