/*
 * Builds the table of message numbers and wide texts from the shared definitions.
 */
#include "Library/VUtils/system/SystemMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "Library/VUtils/system/SystemMessages.def"
#undef MESSAGE
};

const MessageList kSystemMessages = kTexts;
