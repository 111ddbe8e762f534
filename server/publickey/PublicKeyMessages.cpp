#include "server/publickey/PublicKeyMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/publickey/PublicKeyMessages.def"
#undef MESSAGE
};

const MessageList kPublicKeyMessages = kTexts;
