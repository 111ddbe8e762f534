#include "Library/VUtils/messages/PlatformMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "Library/VUtils/messages/PlatformMessages.def"
#undef MESSAGE
};

const MessageList kPlatformMessages = kTexts;
