#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What TLS sockets and certificates report.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "OpenSSL/TlsMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kTlsMessages;
