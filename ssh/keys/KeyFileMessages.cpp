#include "ssh/keys/KeyFileMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "ssh/keys/KeyFileMessages.def"
#undef MESSAGE
};

const MessageList kKeyFileMessages = kTexts;
