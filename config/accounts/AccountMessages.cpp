/*
 * Expands the message definitions into a table of ids and wide texts.
 */
#include "config/accounts/AccountMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "config/accounts/AccountMessages.def"
#undef MESSAGE
};

const MessageList kAccountMessages = kTexts;
