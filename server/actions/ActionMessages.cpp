#include "server/actions/ActionMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/actions/ActionMessages.def"
#undef MESSAGE
};

const MessageList kActionMessages = kTexts;
