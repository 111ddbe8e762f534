#include "keyassist/proxy/ProxyMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "keyassist/proxy/ProxyMessages.def"
#undef MESSAGE
};

const MessageList kProxyMessages = kTexts;
