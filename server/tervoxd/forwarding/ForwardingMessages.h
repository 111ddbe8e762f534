#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What port forwarding tells of who may forward, and where to.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "server/tervoxd/forwarding/ForwardingMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kForwardingMessages;
