/*
 * Builds the message table from the list that also defines the identifiers.
 */
#include "keyassist/ssh1/transport/Ssh1Reports.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "keyassist/ssh1/transport/Ssh1Reports.def"
#undef MESSAGE
};

const MessageList kSsh1Messages = kTexts;
