#pragma once

#include <cstdint>

namespace SSH2 {

// Message numbers of the transport layer (RFC 4250). Those of key-exchange methods lie from 30 to
// 49, those of services from 50 on.
enum TransportMessage : uint8_t {
  SSH_MSG_DISCONNECT = 1,
  SSH_MSG_IGNORE = 2,
  SSH_MSG_UNIMPLEMENTED = 3,
  SSH_MSG_DEBUG = 4,
  SSH_MSG_SERVICE_REQUEST = 5,
  SSH_MSG_SERVICE_ACCEPT = 6,
  SSH_MSG_EXT_INFO = 7,
  SSH_MSG_KEXINIT = 20,
  SSH_MSG_NEWKEYS = 21,
};

inline constexpr uint8_t kFirstKexMessage = 30;
inline constexpr uint8_t kFirstServiceMessage = 50;

}  // namespace SSH2
