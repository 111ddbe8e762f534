#pragma once

#include "keyassist/proxy/VProxySocket.h"

enum class HttpProxyLogin { None, Basic };

// Through an HTTP proxy, with CONNECT.
class VHttpProxySocket final : public VProxySocket {
 public:
  VHttpProxySocket(const Route& route, HttpProxyLogin login) : VProxySocket(route), login_(login) {}

 private:
  SocketStatus CheckConfiguration() const override;
  SocketStatus SetTarget(const VString& host, uint16_t port) override;
  void OnProxyConnected(SocketStatus status) override;
  void OnSent(SocketStatus status) override;
  void ProcessReceived() override;

  const HttpProxyLogin login_;
  VString request_{"", StringMode::Secure};
};
