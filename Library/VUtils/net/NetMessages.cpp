/*
 * Builds the network message table: an id and a wide text for each MESSAGE entry.
 */
#include "Library/VUtils/net/NetMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "Library/VUtils/net/NetMessages.def"
#undef MESSAGE
};

const MessageList kNetMessages = kTexts;
