/*
 * Builds the table of message texts from the same list that gives the header its constants, so
 * numbers and texts stay in step.
 */
#include "ssh/packet/SshMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "ssh/packet/SshMessages.def"
#undef MESSAGE
};

const MessageList kSshMessages = kTexts;
