#include "server/tervoxd/auth/gssapi/GssapiLoginMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/tervoxd/auth/gssapi/GssapiLoginMessages.def"
#undef MESSAGE
};

const MessageList kGssapiLoginMessages = kTexts;
