/*
 * Expands LogMessages.def into a table, so that texts match the header's numbers.
 */
#include "Library/VUtils/log/LogMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "Library/VUtils/log/LogMessages.def"
#undef MESSAGE
};

const MessageList kLogMessages = kTexts;
