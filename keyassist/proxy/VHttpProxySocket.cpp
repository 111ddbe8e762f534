#include "keyassist/proxy/VHttpProxySocket.h"

#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/text/Base64Codec.h"
#include "keyassist/proxy/ProxyMessages.h"
#include "keyassist/proxy/ProxyTemplate.h"

static constexpr size_t kLongestResponse = 64 * 1024;

// «HTTP/1.0 200 Connection established»; the blank after the code is needed.
static SocketStatus JudgeStatusLine(std::string_view line) {
  constexpr std::string_view kProtocol = "HTTP/";
  const size_t blank = line.find(' ');
  if (!line.starts_with(kProtocol) || blank == line.npos || blank == kProtocol.size()) {
    return msg::ProxyResultUnexpected;
  }
  line.remove_prefix(blank);
  if (line.starts_with(" 200 ")) return 0;
  if (line.starts_with(" 407 ")) return msg::ProxyLoginFailed;
  if (line.starts_with(" 502 ")) return msg::ProxyPortNotAllowed;
  return msg::ProxyResultUnexpected;
}

SocketStatus VHttpProxySocket::CheckConfiguration() const {
  if (settings_.host.IsEmpty() || settings_.port == 0) return msg::HttpProxyNotConfigured;
  const bool lacksLogin =
      login_ == HttpProxyLogin::Basic && !(settings_.user && settings_.password);
  return lacksLogin ? msg::ProxyLoginCanceled : 0;
}

SocketStatus VHttpProxySocket::SetTarget(const VString& host, uint16_t port) {
  if (!IsOneWord(host)) return msg::ProxyTargetInvalid;
  request_.FormatMessage("CONNECT %1 HTTP/1.0", FormatHostPort(host.c_str(), port));
  if (login_ == HttpProxyLogin::Basic) {
    VString pair("", StringMode::Secure);
    pair.FormatMessage("%1:%2", *settings_.user, *settings_.password);
    request_ += "\r\nProxy-Authorization: Basic ";
    request_ += Base64Codec::EncodeToString(pair.c_str(), pair.length(), StringMode::Secure);
  }
  request_ += "\r\n\r\n";
  return 0;
}

void VHttpProxySocket::OnProxyConnected(SocketStatus status) {
  if (status == 0) {
    Send(request_);
  } else {
    EndExchange(msg::ProxyConnectFailed);
  }
}

void VHttpProxySocket::OnSent(SocketStatus status) {
  if (status == 0) {
    Receive();
  } else {
    EndExchange(msg::ProxyResultUnexpected);
  }
}

void VHttpProxySocket::ProcessReceived() {
  constexpr std::string_view kEmptyLine = "\r\n\r\n";
  const std::string_view response = received_;
  if (const size_t lineEnd = response.find("\r\n"); lineEnd != response.npos) {
    if (const SocketStatus status = JudgeStatusLine(response.substr(0, lineEnd))) {
      return EndExchange(status);
    }
  }
  if (const size_t end = response.find(kEmptyLine); end != response.npos) {
    received_.erase(0, end + kEmptyLine.size());
    return EndExchange(0);
  }
  if (response.size() > kLongestResponse) {
    EndExchange(msg::ProxyResultUnexpected);
  } else {
    Receive();
  }
}
