#include "server/accounts/AccountMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/accounts/AccountMessages.def"
#undef MESSAGE
};

const MessageList kAccountMessages = kTexts;
