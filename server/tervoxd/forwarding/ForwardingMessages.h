#pragma once

#include "Library/VUtils/messages/MessageList.h"

// The messages about port forwarding.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "server/tervoxd/forwarding/ForwardingMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kForwardingMessages;
