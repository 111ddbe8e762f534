#pragma once

#include "Library/VUtils/messages/MessageList.h"

// The messages about files.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "server/vfs/VfsMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kVfsMessages;
