/*
 * Supplies the IPv6 parts. Parse allows numeric hosts only, so no name is looked up, and copies
 * the whole sockaddr to keep the zone's scope id.
 */
#include "Library/VUtils/net/VAddressIPv6.h"

#include <cstring>

#include "Library/VUtils/net/AddrInfo.h"

bool VAddressIPv6::IsLoopback() const {
  return IsValid() && IN6_IS_ADDR_LOOPBACK(&address_.sin6_addr);
}

bool VAddressIPv6::Parse(const char* host) {
  addrinfo hints{};
  hints.ai_flags = AI_NUMERICHOST;
  hints.ai_family = AF_INET6;
  AddrInfoList found;
  if (GetAddrInfo(host, nullptr, hints, found) != 0) return false;
  std::memcpy(&address_, found->ai_addr, sizeof(address_));
  return true;
}
