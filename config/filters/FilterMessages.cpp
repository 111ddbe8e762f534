/*
 * Builds the message table from the list that also defines the ids.
 */
#include "config/filters/FilterMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "config/filters/FilterMessages.def"
#undef MESSAGE
};

const MessageList kFilterMessages = kTexts;
