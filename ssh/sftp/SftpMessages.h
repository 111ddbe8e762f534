#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What the attributes of files tell.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "ssh/sftp/SftpMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kSftpMessages;
