#pragma once

#include <utility>

#include "ssh/client/ClientPasswordCache.h"

namespace SSH2 {

// The secret of one attempt to log in, on its way from or to the ClientPasswordCache.
struct RememberedSecret {
  VUnicodeString host, user;
  VUnicodeString secret{L"", StringMode::Secure};
  bool isFromCache = false;

  bool Lookup() {
    return isFromCache = ClientPasswordCache::Lookup(host.c_str(), user.c_str(), secret);
  }
  void OnRefused() {
    if (std::exchange(isFromCache, false)) ClientPasswordCache::Remove(host.c_str(), user.c_str());
  }
  void OnAccepted() const {
    if (isFromCache || user.IsEmpty()) return;
    ClientPasswordCache::Store(host.c_str(), user.c_str(), secret.c_str());
  }
};

}  // namespace SSH2
