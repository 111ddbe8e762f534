#include <gtest/gtest.h>

#include "Library/VUtils/loop/VSelector.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "keyassist/proxy/ProxyMessages.h"
#include "keyassist/proxy/ProxySelection.h"
#include "tests/keyassist/ProxyCaller.h"
#include "tests/support/ScriptedSocket.h"

using namespace std::string_literals;

namespace {

struct Tunnel {
  explicit Tunnel(const char* kind, const char* command = "") {
    socket =
        CreateProxySocket({kind, "proxy", 1080, "ann", "pw", "aab: ", command}, proxy, loop.Get());
    socket->SetSink(caller.Get());
  }
  ~Tunnel() {
    socket->Close();
    caller->accepted.Release();
  }

  const VUnknownPointer<VSelector> loop = MakeObject<VSelector>();
  const VUnknownPointer<ScriptedSocket> proxy = MakeObject<ScriptedSocket>();
  const VUnknownPointer<Caller> caller = MakeObject<Caller>();
  SocketPointer socket;
};

const std::string kGranted5 = "\5\0\0\1\12\0\0\1\4\70"s;

TEST(ProxyTest, OpensTunnelsHoweverTheRepliesAreCut) {
  const struct {
    const char *kind, *host;
    std::string replies, requests;
  } cases[] = {
      {"socksv4", "192.0.2.7", "\0\x5a\0\0\0\0\0\0"s, "\4\1\0\26\xc0\0\2\7\0"s},
      {"SOCKSv5", "host", "\5\0"s + kGranted5, "\5\1\0\5\1\0\3\4host\0\26"s},
      {"SOCKSv5", "192.0.2.7", "\5\0\5\0\0\4"s + std::string(18, '\1'),
       "\5\1\0\5\1\0\1\xc0\0\2\7\0\26"s},
      {"SOCKSv5_USERPASS", "::1", "\5\2\1\0\5\0\0\3\2me\0\1"s,
       "\5\2\0\2\1\3ann\2pw\5\1\0\3\3::1\0\26"s},
      {"HTTP", "::1", "HTTP/1.1 200 OK\r\nA: b\r\n\r\n", "CONNECT [::1]:22 HTTP/1.0\r\n\r\n"},
      {"HTTP_BASICAUTH", "host", "HTTP/1.0 200 \r\n\r\n",
       "CONNECT host:22 HTTP/1.0\r\nProxy-Authorization: Basic YW5uOnB3\r\n\r\n"},
      {"Generic Proxy", "h%p", "Welcome\r\naaab: ", "go h%p 22 %hA\1x\xff\r\n9%"},
  };
  for (const auto& test : cases) {
    for (const size_t piece : {size_t{1}, SIZE_MAX}) {
      SCOPED_TRACE(test.requests);
      Tunnel tunnel(test.kind, R"(go %h %P %%h\101\1x\777\r\n9%\)");
      tunnel.socket->ConnectByName(nullptr, test.host, 22, nullptr);
      tunnel.proxy->Deliver(test.replies + (piece == 1 ? "" : "SSH-2"), piece);
      EXPECT_EQ(tunnel.proxy->written, test.requests);
      EXPECT_EQ(tunnel.caller->outcomes, std::vector<SocketStatus>{0});

      // Data that came with the proxy's reply is read first, but never from inside Read.
      const auto buffer = MakeObject<VBasicBuffer>(3);
      for (int reads = piece == 1 ? 0 : 2; reads > 0; --reads) {
        const std::string before = tunnel.caller->data;
        tunnel.socket->Read(nullptr, buffer.Get());
        EXPECT_EQ(tunnel.caller->data, before);
        tunnel.loop->RunOnce(nullptr, 0);
      }
      tunnel.socket->Read(nullptr, buffer.Get());
      tunnel.proxy->Deliver(".0");
      EXPECT_EQ(tunnel.caller->data, piece == 1 ? ".0" : "SSH-2.0");
    }
  }
}

TEST(ProxyTest, ReportsARefusalOnce) {
  const struct {
    const char* kind;
    std::string replies;
    SocketStatus status;
  } cases[] = {
      {"SOCKSv4", "\0\x5b\0\0\0\0\0\0"s, msg::Socks4Failed},
      {"SOCKSv4", "\0\1\0\0\0\0\0\0"s, msg::SocksReplyUnknown},
      {"SOCKSv4", "HTTP/1.0", msg::SocksVersionUnexpected},
      {"SOCKSv5", "\5\xff", msg::SocksMethodRefused},
      {"SOCKSv5", "\5\0\5\5\0\1\0\0\0\0\0\0"s, msg::Socks5Refused},
      {"SOCKSv5", "\5\0\5\0\0\2\0\0\0\0\0\0"s, msg::SocksAddressUnrecognized},
      {"SOCKSv5_USERPASS", "\5\2\1\1", msg::SocksLoginInvalid},
      {"HTTP", "HTTP/1.1 407 Who?\r\n", msg::ProxyLoginFailed},
      {"HTTP", "HTTP/1.1 502 No\r\n", msg::ProxyPortNotAllowed},
      {"HTTP", "HTTP/1.1 2000 OK\r\n\r\n", msg::ProxyResultUnexpected},
      {"HTTP", "HTTP/1.1 200 OK\n\n", msg::ProxyConnectFailed},
      {"HTTP", "HTTP/1.1 200 OK\r\n" + std::string(70000, 'x'), msg::ProxyResultUnexpected},
  };
  for (const auto& test : cases) {
    Tunnel tunnel(test.kind);
    tunnel.socket->ConnectByName(nullptr, "192.0.2.7", 22, nullptr);
    tunnel.proxy->Deliver(test.replies);
    tunnel.proxy->EndStream();
    tunnel.socket->Close();
    EXPECT_EQ(tunnel.caller->outcomes, std::vector{test.status}) << test.replies.substr(0, 20);
  }
}

TEST(ProxyTest, SendsNothingThatWouldMeanSomethingElse) {
  const struct {
    const char *kind, *command;
    std::string host;
    SocketStatus status;
  } cases[] = {
      {"SOCKSv5", "", std::string(260, 'a'), msg::ProxyTargetInvalid},
      {"HTTP", "", "a:1 HTTP/1.0\r\nHost: b", msg::ProxyTargetInvalid},
      {"Generic Proxy", "go %h", "a\nquit", msg::ProxyTargetInvalid},
      {"Generic Proxy", "go %x", "a", msg::ProxyTemplateInvalid},
      {"Generic Proxy", "", "a", msg::GenericProxyNotConfigured},
  };
  for (const auto& test : cases) {
    Tunnel tunnel(test.kind, test.command);
    tunnel.socket->ConnectByName(nullptr, test.host.c_str(), 22, nullptr);
    tunnel.loop->RunOnce(nullptr, 0);
    EXPECT_EQ(tunnel.caller->outcomes, std::vector{test.status}) << test.host;
    EXPECT_FALSE(tunnel.proxy->wasConnected);
  }
}

TEST(ProxyTest, ListensThroughSocks) {
  for (const bool acceptsFirst : {true, false}) {
    Tunnel tunnel("SOCKSv5");
    tunnel.socket->SetListenSink(tunnel.caller.Get());
    tunnel.socket->Bind(nullptr, ParseInternetAddress("192.0.2.7:20").Get());
    if (acceptsFirst) tunnel.socket->Accept(nullptr);
    tunnel.proxy->Deliver("\5\0"s + kGranted5 + "\5\0\0\1\xc0\0\2\7\0\24"s);
    if (!acceptsFirst) tunnel.socket->Accept(nullptr);
    EXPECT_EQ(tunnel.proxy->written, "\5\1\0\5\2\0\1\xc0\0\2\7\0\24"s);
    EXPECT_EQ(tunnel.caller->outcomes, (std::vector<SocketStatus>{0, 0}));
    EXPECT_EQ(tunnel.caller->data, "10.0.0.1:1080 192.0.2.7:20");
  }
}

}  // namespace
