#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What the configuration file, its items and the settings store report.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "config/profile/ProfileMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kProfileMessages;
