#pragma once

#include "Library/VUtils/messages/MessageList.h"

// Log messages of running triggers.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "server/actions/ActionMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kActionMessages;
