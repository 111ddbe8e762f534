#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What the structured items of the configuration report.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "config/items/ItemMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kItemMessages;
