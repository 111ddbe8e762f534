#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What keyloom tells its user.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "tools/keyloom/KeyloomMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kKeyloomMessages;
