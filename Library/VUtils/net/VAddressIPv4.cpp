#include "Library/VUtils/net/VAddressIPv4.h"

#include <arpa/inet.h>

bool VAddressIPv4::IsLoopback() const {
  return IsValid() && GetBytes()[0] == IN_LOOPBACKNET;
}

bool VAddressIPv4::Parse(const char* host) {
  return inet_pton(AF_INET, host, &address_.sin_addr) == 1 &&
         address_.sin_addr.s_addr != INADDR_BROADCAST;
}
