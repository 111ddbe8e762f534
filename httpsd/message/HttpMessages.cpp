/*
 * Builds the table of message numbers and wide texts from HttpMessages.def.
 */
#include "httpsd/message/HttpMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "httpsd/message/HttpMessages.def"
#undef MESSAGE
};

const MessageList kHttpMessages = kTexts;
