#include "keyassist/KeyassistMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "keyassist/KeyassistMessages.def"
#undef MESSAGE
};

const MessageList kKeyassistMessages = kTexts;
