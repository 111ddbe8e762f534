#include "server/tervoxd/forwarding/ForwardingMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/tervoxd/forwarding/ForwardingMessages.def"
#undef MESSAGE
};

const MessageList kForwardingMessages = kTexts;
