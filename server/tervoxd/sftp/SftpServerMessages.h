#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What the SFTP server tells its clients and the log.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "server/tervoxd/sftp/SftpServerMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kSftpServerMessages;
