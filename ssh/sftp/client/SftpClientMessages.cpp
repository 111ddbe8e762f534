#include "ssh/sftp/client/SftpClientMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "ssh/sftp/client/SftpClientMessages.def"
#undef MESSAGE
};

const MessageList kSftpClientMessages = kTexts;
