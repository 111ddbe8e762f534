#pragma once

#include <cstdint>

namespace SSH2 {

// Message numbers of the log-in (RFC 4252). From 60 on, each log-in method has its own.
enum UserauthMessage : uint8_t {
  SSH_MSG_USERAUTH_REQUEST = 50,
  SSH_MSG_USERAUTH_FAILURE = 51,
  SSH_MSG_USERAUTH_SUCCESS = 52,
  SSH_MSG_USERAUTH_BANNER = 53,
  SSH_MSG_USERAUTH_PASSWD_CHANGEREQ = 60,  // password
  SSH_MSG_USERAUTH_PK_OK = 60,             // publickey
  SSH_MSG_USERAUTH_INFO_REQUEST = 60,      // keyboard-interactive
  SSH_MSG_USERAUTH_INFO_RESPONSE = 61,     // keyboard-interactive
};

}  // namespace SSH2
