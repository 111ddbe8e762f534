#include "server/tervoxd/channels/ChannelMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/tervoxd/channels/ChannelMessages.def"
#undef MESSAGE
};

const MessageList kChannelMessages = kTexts;
