/*
 * Builds the table of item messages from their shared list.
 */
#include "config/items/ItemMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "config/items/ItemMessages.def"
#undef MESSAGE
};

const MessageList kItemMessages = kTexts;
