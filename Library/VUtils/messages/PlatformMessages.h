#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What functions of VUtils leave in the last error beside errno values.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "Library/VUtils/messages/PlatformMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kPlatformMessages;
