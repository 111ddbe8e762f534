#pragma once

#include <cstdint>

#include "Library/VUtils/objects/IUnknown.h"

namespace SSH2 {

// How large a group a client wants. The transport's sink is asked for it, then its configuration.
class IDiffieHellmanGroupExchange : public IUnknown {
 public:
  static constexpr InterfaceId kInterfaceId = {0x1100001};

  virtual void GetGroupSizes(int32_t* minimum, int32_t* preferred) = 0;  // in bits
  virtual void OnPrimeSize(uint32_t bits) = 0;                           // what the server chose
};

}  // namespace SSH2
