/*
 * Makes the table of texts from the same list that gives the header its ids, so both stay in step.
 */
#include "server/session/SessionMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/session/SessionMessages.def"
#undef MESSAGE
};

const MessageList kSessionMessages = kTexts;
