#include "httpsd/forms/FormMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "httpsd/forms/FormMessages.def"
#undef MESSAGE
};

const MessageList kFormMessages = kTexts;
