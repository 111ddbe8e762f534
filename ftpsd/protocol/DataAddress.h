#pragma once

#include <optional>
#include <string>

#include "Library/VUtils/net/IInternetAddress.h"

// The address that PORT or EPRT names, with the host as the client wrote it.
struct DataAddress {
  std::string host;
  uint16_t port;

  AddressPointer Create() const;  // null when the host is no numeric address
};

std::optional<DataAddress> ParsePortArgument(std::string_view text);  // «10,0,0,1,4,1»
std::optional<DataAddress> ParseEprtArgument(std::string_view text);  // «|2|::1|6000|»
