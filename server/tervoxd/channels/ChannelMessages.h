#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What session channels tell of their requests, programs and terminals.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "server/tervoxd/channels/ChannelMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kChannelMessages;
