#include "ssh/sftp/SftpMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "ssh/sftp/SftpMessages.def"
#undef MESSAGE
};

const MessageList kSftpMessages = kTexts;
