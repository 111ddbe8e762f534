#pragma once

#include "keyassist/proxy/VProxySocket.h"

// Through a proxy that takes a line of text, perhaps after a prompt. The tunnel counts as open once
// the command is written: whatever the proxy answers is the caller's to read.
class VGenericProxySocket final : public VProxySocket {
 public:
  explicit VGenericProxySocket(const Route& route) : VProxySocket(route) {}

 private:
  SocketStatus CheckConfiguration() const override;
  SocketStatus SetTarget(const VString& host, uint16_t port) override;
  void OnProxyConnected(SocketStatus status) override;
  void ProcessReceived() override;
  void OnSent(SocketStatus status) override { EndExchange(status); }

  std::string request_;
};
