/*
 * Builds the table of message numbers and wide texts from ConfigMessages.def.
 */
#include "config/ConfigMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "config/ConfigMessages.def"
#undef MESSAGE
};

const MessageList kConfigMessages = kTexts;
