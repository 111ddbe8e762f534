#pragma once

#include "Library/VUtils/messages/MessageList.h"

// Why a connection through a proxy fails.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "keyassist/proxy/ProxyMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kProxyMessages;
