#include "ssh/client/ClientMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "ssh/client/ClientMessages.def"
#undef MESSAGE
};

const MessageList kSshClientMessages = kTexts;
