#include "server/auth/AuthMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/auth/AuthMessages.def"
#undef MESSAGE
};

const MessageList kAuthMessages = kTexts;
