#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What running triggers tell.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "server/actions/ActionMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kActionMessages;
