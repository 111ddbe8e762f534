#include "tools/userloom/UserloomMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "tools/userloom/UserloomMessages.def"
#undef MESSAGE
};

const MessageList kUserloomMessages = kTexts;
