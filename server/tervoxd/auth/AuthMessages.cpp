#include "server/tervoxd/auth/AuthMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/tervoxd/auth/AuthMessages.def"
#undef MESSAGE
};

const MessageList kAuthMessages = kTexts;
