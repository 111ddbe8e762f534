#pragma once

#include "keyassist/proxy/SocksProtocol.h"
#include "keyassist/proxy/VProxySocket.h"

enum class SocksVariant { Version4, Version5, Version5WithLogin };

// Through a SOCKS proxy. Version 4 knows only IPv4 addresses, so a name is looked up here, and the
// event loop waits for that; version 5 is given the name.
//
// Bind has the proxy listen for one connection from the given peer. IBindSocketSink::OnBind says
// when GetLocalAddress knows where; Accept then hands out this same socket.
class VSocksSocket final : public VProxySocket {
 public:
  VSocksSocket(const Route& route, SocksVariant variant) : VProxySocket(route), variant_(variant) {}

  SocketStatus Bind(void* context, IInternetAddress* address) override;
  SocketStatus Listen(int) override { return 0; }
  void Accept(void* context) override;
  SocketStatus GetPeerAddress(IInternetAddress** out) override;
  SocketStatus GetLocalAddress(IInternetAddress** out) override;

 private:
  enum class Awaited { Method, Login, RequestReply, Peer };

  SocketStatus CheckConfiguration() const override;
  SocketStatus SetTarget(const VString& host, uint16_t port) override;
  void OnProxyConnected(SocketStatus status) override;
  void OnSent(SocketStatus status) override {
    if (status == 0) {
      ProcessReceived();
    } else {
      EndExchange(status);
    }
  }
  void ProcessReceived() override;
  void ReportOutcome(SocketStatus status) override;

  SocketStatus LookUpTarget();
  void SendRequest();
  std::optional<socks::Reply> ReadReply() const;
  void ReportBind(SocketStatus status);
  void ReportPeer();

  const SocksVariant variant_;
  socks::Command command_ = socks::kConnect;
  socks::Target target_;
  Awaited awaited_ = Awaited::Method;
  AddressPointer bound_, remote_;
  std::optional<void*> acceptContext_;      // while an Accept is open
  std::optional<SocketStatus> peerStatus_;  // until an Accept takes it
};
