#include "server/tls/ServerTlsMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/tls/ServerTlsMessages.def"
#undef MESSAGE
};

const MessageList kServerTlsMessages = kTexts;
