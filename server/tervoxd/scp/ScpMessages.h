#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What the scp server tells its clients and the log.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "server/tervoxd/scp/ScpMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kScpMessages;
