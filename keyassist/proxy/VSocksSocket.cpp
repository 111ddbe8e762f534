#include "keyassist/proxy/VSocksSocket.h"

#include <netinet/in.h>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/net/HostnameLookup.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "keyassist/proxy/ProxyMessages.h"

SocketStatus VSocksSocket::CheckConfiguration() const {
  if (variant_ != SocksVariant::Version5WithLogin) return 0;
  if (!settings_.user || !settings_.password) return msg::ProxyLoginCanceled;
  for (const VString& text : {*settings_.user, *settings_.password}) {
    if (text.IsEmpty() || text.length() > socks::kLongestText) return msg::SocksLoginInvalid;
  }
  return 0;
}

SocketStatus VSocksSocket::SetTarget(const VString& host, uint16_t port) {
  target_ = {host, port, {}};
  if (IsNumericAddress(host.c_str()) && host != "255.255.255.255") {
    const AddressPointer address = CreateInternetAddressFromText(host.c_str(), port);
    if (address && address->GetFamily() == AF_INET) target_.address = address;
  }
  return host.length() > socks::kLongestText ? msg::ProxyTargetInvalid : 0;
}

SocketStatus VSocksSocket::LookUpTarget() {
  HostnameResolution found;
  if (const int code = ResolveHostName(target_.name.c_str(), target_.port, 0, found)) {
    VReportMessageParams failure;
    SetLookupErrorMessage(code, &failure);
    return failure.GetMessageId();
  }
  for (const AddressPointer& address : found.addresses) {
    if (address->GetFamily() != AF_INET) continue;
    target_.address = address;
    return 0;
  }
  return msg::ProxyNotConnected;
}

// ---- The exchange. ----

void VSocksSocket::OnProxyConnected(SocketStatus status) {
  const bool isVersion4 = variant_ == SocksVariant::Version4;
  if (status == 0 && isVersion4 && !target_.address) status = LookUpTarget();
  if (status != 0) return EndExchange(status);
  if (isVersion4) return SendRequest();
  Send(socks::MakeGreeting5(variant_ == SocksVariant::Version5WithLogin));
}

void VSocksSocket::SendRequest() {
  awaited_ = Awaited::RequestReply;
  Send(variant_ == SocksVariant::Version4 ? socks::MakeRequest4(command_, target_)
                                          : socks::MakeRequest5(command_, target_));
}

std::optional<socks::Reply> VSocksSocket::ReadReply() const {
  if (awaited_ == Awaited::Method) return socks::ReadMethodReply5(received_);
  if (awaited_ == Awaited::Login) return socks::ReadLoginReply5(received_);
  return variant_ == SocksVariant::Version4 ? socks::ReadReply4(received_)
                                            : socks::ReadReply5(received_);
}

void VSocksSocket::ProcessReceived() {
  const std::optional<socks::Reply> reply = ReadReply();
  if (!reply) return Receive();
  if (reply->status != 0) return EndExchange(reply->status);
  received_.erase(0, reply->length);

  if (reply->method == socks::kUserAndPassword) {
    awaited_ = Awaited::Login;
    const bool hasLogin = variant_ == SocksVariant::Version5WithLogin;
    return Send(hasLogin ? socks::MakeLogin5(*settings_.user, *settings_.password)
                         : socks::MakeLogin5({}, {}));
  }
  if (awaited_ == Awaited::Method || awaited_ == Awaited::Login) return SendRequest();
  if (awaited_ == Awaited::Peer) {
    remote_ = reply->address;
    return EndExchange(0);
  }
  bound_ = reply->address;
  if (command_ == socks::kConnect) {
    remote_ = target_.address;
    return EndExchange(0);
  }
  awaited_ = Awaited::Peer;
  ReportBind(0);
  ProcessReceived();  // the second reply may have come with the first
}

void VSocksSocket::ReportOutcome(SocketStatus status) {
  if (command_ == socks::kConnect) return VProxySocket::ReportOutcome(status);
  if (awaited_ != Awaited::Peer) return ReportBind(status);
  peerStatus_ = status;
  ReportPeer();
}

// ---- Listening. ----

SocketStatus VSocksSocket::Bind(void* context, IInternetAddress* address) {
  command_ = socks::kBind;
  Connect(context, address);
  return msg::IoPending;
}

void VSocksSocket::ReportBind(SocketStatus status) {
  auto sink = QueryFor<IBindSocketSink>(sink_.Get());
  if (!sink) sink = QueryFor<IBindSocketSink>(listenSink_.Get());
  if (sink) sink->OnBind(context_, status);
}

void VSocksSocket::Accept(void* context) {
  acceptContext_ = context;
  ReportPeer();
}

void VSocksSocket::ReportPeer() {
  const auto sink = listenSink_;
  if (!sink || !acceptContext_ || !peerStatus_) return;
  void* const context = *std::exchange(acceptContext_, std::nullopt);
  const SocketStatus status = *std::exchange(peerStatus_, std::nullopt);
  if (status != 0) return sink->OnAccept(context, status, nullptr, nullptr, nullptr);
  sink->OnAccept(context, 0, this, bound_.Get(), remote_.Get());
}

SocketStatus VSocksSocket::GetPeerAddress(IInternetAddress** out) {
  *out = AddressPointer(remote_).Detach();
  return remote_ ? 0 : msg::PeerHiddenByProxy;
}

SocketStatus VSocksSocket::GetLocalAddress(IInternetAddress** out) {
  *out = AddressPointer(bound_).Detach();
  return bound_ ? 0 : ENOTCONN;
}
