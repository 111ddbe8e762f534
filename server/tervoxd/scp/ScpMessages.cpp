#include "server/tervoxd/scp/ScpMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/tervoxd/scp/ScpMessages.def"
#undef MESSAGE
};

const MessageList kScpMessages = kTexts;
