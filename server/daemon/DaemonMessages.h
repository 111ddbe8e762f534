#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What daemons tell of themselves.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "server/daemon/DaemonMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kDaemonMessages;
