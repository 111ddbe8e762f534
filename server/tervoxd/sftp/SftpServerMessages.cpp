#include "server/tervoxd/sftp/SftpServerMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/tervoxd/sftp/SftpServerMessages.def"
#undef MESSAGE
};

const MessageList kSftpServerMessages = kTexts;
