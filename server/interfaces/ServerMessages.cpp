#include "server/interfaces/ServerMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/interfaces/ServerMessages.def"
#undef MESSAGE
};

const MessageList kServerMessages = kTexts;
