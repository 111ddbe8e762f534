#pragma once

#include "Library/VUtils/messages/MessageList.h"

// Messages about file attributes.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "ssh/sftp/SftpMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kSftpMessages;
