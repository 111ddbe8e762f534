#include "ftpsd/protocol/FtpMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "ftpsd/protocol/FtpMessages.def"
#undef MESSAGE
};

const MessageList kFtpMessages = kTexts;
