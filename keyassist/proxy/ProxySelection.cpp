#include "keyassist/proxy/ProxySelection.h"

#include "keyassist/proxy/VGenericProxySocket.h"
#include "keyassist/proxy/VHttpProxySocket.h"
#include "keyassist/proxy/VProxyCommandSocket.h"
#include "keyassist/proxy/VSocksSocket.h"

template <class Socket, auto... variant>
static SocketPointer Create(const VProxySocket::Route& route) {
  return MakeObject<Socket>(route, variant...);
}

// The dispatcher is the event loop, which watches the command's pipes.
static SocketPointer CreateForCommand(const VProxySocket::Route& route) {
  return MakeObject<VProxyCommandSocket>(route.settings,
                                         &dynamic_cast<VSelector&>(*route.dispatcher));
}

static constexpr struct {
  const char* name;
  SocketPointer (*create)(const VProxySocket::Route& route);
} kKinds[] = {
    {"Generic Proxy", Create<VGenericProxySocket>},
    {"SOCKSv4", Create<VSocksSocket, SocksVariant::Version4>},
    {"SOCKSv5", Create<VSocksSocket, SocksVariant::Version5>},
    {"SOCKSv5_USERPASS", Create<VSocksSocket, SocksVariant::Version5WithLogin>},
    {"HTTP", Create<VHttpProxySocket, HttpProxyLogin::None>},
    {"HTTP_BASICAUTH", Create<VHttpProxySocket, HttpProxyLogin::Basic>},
    {"Proxy Command", CreateForCommand},
};

SocketPointer CreateProxySocket(const ProxySettings& settings, SocketPointer plain,
                                IDeferredProcedureDispatcher* dispatcher) {
  for (const auto& kind : kKinds) {
    if (settings.kind.CompareNoCase(kind.name) == 0) {
      return kind.create({settings, plain, dispatcher});
    }
  }
  return plain;
}
