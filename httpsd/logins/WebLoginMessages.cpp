#include "httpsd/logins/WebLoginMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "httpsd/logins/WebLoginMessages.def"
#undef MESSAGE
};

const MessageList kWebLoginMessages = kTexts;
