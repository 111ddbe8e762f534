#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What filter tables, deny files and bans tell.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "config/filters/FilterMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kFilterMessages;
