#include "server/tervoxd/publickey/PublicKeyMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/tervoxd/publickey/PublicKeyMessages.def"
#undef MESSAGE
};

const MessageList kPublicKeyMessages = kTexts;
