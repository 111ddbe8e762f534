#include "server/users/UserMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/users/UserMessages.def"
#undef MESSAGE
};

const MessageList kUserMessages = kTexts;
