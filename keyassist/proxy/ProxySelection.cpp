#include "keyassist/proxy/ProxySelection.h"

#include "keyassist/proxy/VGenericProxySocket.h"
#include "keyassist/proxy/VHttpProxySocket.h"
#include "keyassist/proxy/VSocksSocket.h"

template <class Socket, auto... variant>
static SocketPointer Create(const VProxySocket::Route& route) {
  return MakeObject<Socket>(route, variant...);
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
