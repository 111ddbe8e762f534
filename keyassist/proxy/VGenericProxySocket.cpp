#include "keyassist/proxy/VGenericProxySocket.h"

#include "keyassist/proxy/ProxyMessages.h"
#include "keyassist/proxy/ProxyTemplate.h"

SocketStatus VGenericProxySocket::CheckConfiguration() const {
  const bool isComplete =
      !settings_.host.IsEmpty() && settings_.port != 0 && !settings_.command.IsEmpty();
  return isComplete ? 0 : msg::GenericProxyNotConfigured;
}

SocketStatus VGenericProxySocket::SetTarget(const VString& host, uint16_t port) {
  if (!IsOneWord(host)) return msg::ProxyTargetInvalid;
  request_ = UnescapeProxyText(settings_.command);
  return ExpandProxyTemplate(request_, host, port);
}

void VGenericProxySocket::OnProxyConnected(SocketStatus status) {
  if (status == 0) {
    ProcessReceived();
  } else {
    EndExchange(status);
  }
}

void VGenericProxySocket::ProcessReceived() {
  const std::string_view prompt = settings_.prompt;
  if (const size_t found = received_.find(prompt); found != std::string::npos) {
    received_.erase(0, found + prompt.size());
    return Send(request_);
  }
  // Only the end can still be the prompt's beginning.
  if (received_.size() > prompt.size()) received_.erase(0, received_.size() - prompt.size());
  Receive();
}
