#include "config/profile/ProfileMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "config/profile/ProfileMessages.def"
#undef MESSAGE
};

const MessageList kProfileMessages = kTexts;
