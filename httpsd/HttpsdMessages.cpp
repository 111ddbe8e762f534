#include "httpsd/HttpsdMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "httpsd/HttpsdMessages.def"
#undef MESSAGE
};

const MessageList kHttpsdMessages = kTexts;
