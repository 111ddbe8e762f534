#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What the FTPS daemon tells its clients and the log.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "ftpsd/protocol/FtpMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kFtpMessages;
