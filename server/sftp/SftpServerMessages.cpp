/*
 * Expands the SFTP message list into a table of wide texts.
 */
#include "server/sftp/SftpServerMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/sftp/SftpServerMessages.def"
#undef MESSAGE
};

const MessageList kSftpServerMessages = kTexts;
