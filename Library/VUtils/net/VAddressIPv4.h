#pragma once

#include "Library/VUtils/net/VAddressIP.h"

class VAddressIPv4 final : public VAddressIP<IPv4Layout> {
 public:
  bool IsLoopback() const override;

 private:
  // Four decimal numbers and nothing shorter; not the broadcast address.
  bool Parse(const char* host) override;
};
