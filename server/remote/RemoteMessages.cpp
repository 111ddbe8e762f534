#include "server/remote/RemoteMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/remote/RemoteMessages.def"
#undef MESSAGE
};

const MessageList kRemoteMessages = kTexts;
