#pragma once

#include "Library/VUtils/loop/VTimerQueue.h"
#include "Library/VUtils/net/ISocket.h"
#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/system/VCriticalSection.h"

// A listening socket for one bind address that keeps accepts posted and hands every connection to its
// owner, close-on-exec. Running out of descriptors or memory is reported once and pauses it until the
// next timer tick; no posted accept is ever lost.
class VListenSocket final : public VUnknown<IListenSocketSink> {
 public:
  // `timers` serves the pause.
  VListenSocket(IListenSocketSink* owner, IInternetAddress* bindAddress,
                const SocketFactory& socketFactory, VTimerQueue* timers);

  // The owner's value, passed to Bind and with every OnAccept.
  void* GetContext() const { return context_; }
  void SetContext(void* context) { context_ = context; }

  // A wildcard IPv6 socket that serves IPv4 clients too: they arrive with their IPv4 addresses. Else an
  // IPv6 socket serves IPv6 only, so that "0.0.0.0" and "::" can stand side by side.
  void SetServesIPv4Too(bool on) { servesIPv4Too_ = on; }

  // False with the status of the failed step as the last error; the object has no socket then.
  bool Listen(int backlog);
  SocketStatus SetInheritable(bool inheritable);
  SocketStatus SetOption(int option, const void* value, socklen_t length, int level);
  bool GetLocalAddress(IInternetAddress** out);
  bool GetSocket(ISocket** out);
  void Close();  // the owner still hears of every posted accept

 private:
  void OnAccept(void* context, SocketStatus status, ISocket* socket, IInternetAddress* local,
                IInternetAddress* peer) override;

  VUnknownPointer<VCriticalSection> lock_;
  VUnknownPointer<IListenSocketSink> owner_;
  SocketPointer socket_;
  AddressPointer bindAddress_;
  VUnknownPointer<VTimerQueue> timers_;
  void* context_ = nullptr;
  bool servesIPv4Too_ = false;
};
