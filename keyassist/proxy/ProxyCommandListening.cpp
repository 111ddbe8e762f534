// How a VProxyCommandSocket stands for a listening socket on another machine.

#include <netinet/in.h>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/net/NetMessages.h"
#include "Library/VUtils/net/ProcessNetwork.h"
#include "Library/VUtils/net/VSelectSocket.h"
#include "keyassist/proxy/ProxyCommandLine.h"
#include "keyassist/proxy/VProxyCommandSocket.h"

VUnknownPointer<IBindSocketSink> VProxyCommandSocket::GetBindSink() const {
  const auto sink = QueryFor<IBindSocketSink>(listenSink_.Get());
  return sink ? sink : QueryFor<IBindSocketSink>(sink_.Get());
}

SocketStatus VProxyCommandSocket::Bind(void* context, IInternetAddress* address) {
  bindAddress_ = address;
  if (!GetBindSink()) return address ? 0 : msg::ParameterIncorrect;
  const SocketStatus status = address ? FindRemoteHost(context) : msg::ParameterIncorrect;
  if (status != msg::IoPending) {
    selector_->QueueCall([self = Self::Retain(this), context, status] {
      if (const auto sink = self->GetBindSink()) sink->OnBind(context, status);
    });
  }
  return msg::IoPending;
}

// The settings' `prompt` is the command that listens: on the host of its first «user@host», or else
// on this machine.
SocketStatus VProxyCommandSocket::FindRemoteHost(void* context) {
  const std::vector<std::string> words = ExpandListenCommand(settings_.prompt, nullptr, nullptr);
  if (words.empty()) return msg::ParameterIncorrect;
  std::string host = bindAddress_->GetFamily() == AF_INET ? "127.0.0.1" : "[::1]";
  for (const std::string& word : words) {
    const size_t at = word.find('@');
    if (at == word.npos) continue;
    host = word.substr(at + 1);
    break;
  }
  remoteAddress_ = ParseInternetAddress(host.c_str());
  if (remoteAddress_) return 0;
  GetServerHostnameResolver()->ResolveName(this, context, host.c_str(), 0, IPPROTO_TCP, selector_);
  return msg::IoPending;
}

void VProxyCommandSocket::OnResolved(void* context, const IReportMessageParams* status,
                                     const HostnameResolution* result) {
  const SocketStatus id = status->GetMessageId();
  if (id == 0 && !result->addresses.empty()) remoteAddress_ = result->addresses.front();
  if (const auto sink = GetBindSink()) {
    sink->OnBind(context, id == msg::UnexpectedSocketError ? EHOSTUNREACH : id);
  }
}

SocketStatus VProxyCommandSocket::Listen(int backlog) {
  if (!bindAddress_ || !listenSink_) return msg::ParameterIncorrect;
  if (!remoteAddress_) return EINVAL;
  const SocketPointer listener = MakeObject<VSelectSocket>(selector_);
  if (const SocketStatus status = ListenThrough(*listener, backlog)) {
    listener->Close();
    return status;
  }
  listener_ = listener;
  Watch(output_);
  return 0;
}

SocketStatus VProxyCommandSocket::ListenThrough(ISocket& listener, int backlog) {
  constexpr std::chrono::seconds kTimeToFail{1};
  AddressPointer local;
  SocketStatus status = listener.Create(address_ ? address_.Get() : bindAddress_.Get());
  // Without a sink, Bind completes inside the call.
  if (status == 0) status = listener.Bind(nullptr, bindAddress_.Get());
  listener.SetSink(sink_.Get());
  listener.SetListenSink(listenSink_.Get());
  if (status == 0) status = listener.Listen(backlog);
  if (status == 0) status = listener.GetLocalAddress(local.Receive());
  if (status != 0) return status;

  const char* any = local->GetFamily() == AF_INET ? "0.0.0.0" : "::";
  const AddressPointer remoteBind = CreateInternetAddressFromText(any, local->GetPort());
  remoteAddress_->SetPort(local->GetPort());
  status = StartCommand(settings_.prompt,
                        ExpandListenCommand(settings_.prompt, local.Get(), remoteBind.Get()));
  if (status != 0 || !process_.WaitForExit(kTimeToFail)) return status;
  EndCommand();
  return ENETDOWN;
}

void VProxyCommandSocket::Accept(void* context) {
  if (listener_) return listener_->Accept(context);
  selector_->QueueCall([context, sink = listenSink_] {
    if (sink) sink->OnAccept(context, EINVAL, nullptr, nullptr, nullptr);
  });
}

SocketStatus VProxyCommandSocket::SetOption(int option, const void* value, socklen_t length,
                                            int level) {
  return listener_ ? listener_->SetOption(option, value, length, level) : EOPNOTSUPP;
}

SocketStatus VProxyCommandSocket::GetOption(int option, void* value, socklen_t* length, int level) {
  return listener_ ? listener_->GetOption(option, value, length, level) : EOPNOTSUPP;
}
