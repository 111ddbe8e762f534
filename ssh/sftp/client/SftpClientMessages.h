#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What the SFTP client tells.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "ssh/sftp/client/SftpClientMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kSftpClientMessages;
