#pragma once

#include <netdb.h>

#include <memory>

struct FreeAddrInfo {
  void operator()(addrinfo* results) const { freeaddrinfo(results); }
};
using AddrInfoList = std::unique_ptr<addrinfo, FreeAddrInfo>;

// getaddrinfo() with an owner for its results.
inline int GetAddrInfo(const char* host, const char* service, const addrinfo& hints,
                       AddrInfoList& out) {
  addrinfo* results = nullptr;
  const int code = getaddrinfo(host, service, &hints, &results);
  out.reset(code == 0 ? results : nullptr);
  return code;
}
