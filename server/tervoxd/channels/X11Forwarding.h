#pragma once

#include <memory>

#include "server/tervoxd/channels/ChannelListener.h"

// While this object lives, the programs of one session channel can use the client's X display.
class X11Forwarding {
 public:
  // What the client asks for.
  struct Request {
    bool isForOneConnection;
    VString protocol, cookie;  // authenticate X clients to the client's display
    uint32_t screen;
  };

  // Null on failure, which is logged.
  static std::unique_ptr<X11Forwarding> Start(IClientSession& session, SSH2::IPacketPump& pump,
                                              const Request& request);
  ~X11Forwarding() { listener_->Close(); }
  X11Forwarding(const X11Forwarding&) = delete;
  X11Forwarding& operator=(const X11Forwarding&) = delete;

  // The value of DISPLAY.
  const VString& GetDisplay() const { return display_; }
  // Runs xauth to store the cookie. Call it before the user's program starts.
  void SaveCookie(const EnvironmentTable& environment) const;

 private:
  X11Forwarding(IClientSession& session, SSH2::IPacketPump& pump, const Request& request);
  bool Listen();
  bool ListenOn(const std::vector<AddressPointer>& addresses, uint32_t port);

  IClientSession& session_;
  const Request request_;
  VUnknownPointer<ChannelListener> listener_;
  uint32_t number_ = 0;
  VString display_;
};
