#pragma once

#include "Library/VUtils/net/VAddressIP.h"

// Its text never shows the zone of a link-local address, but takes one: «fe80::1%eth0».
class VAddressIPv6 final : public VAddressIP<IPv6Layout> {
 public:
  bool IsLoopback() const override;

 private:
  bool Parse(const char* host) override;
};
