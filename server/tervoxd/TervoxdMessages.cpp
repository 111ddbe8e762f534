#include "server/tervoxd/TervoxdMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/tervoxd/TervoxdMessages.def"
#undef MESSAGE
};

const MessageList kTervoxdMessages = kTexts;
