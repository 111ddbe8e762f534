/*
 * Expands TlsMessages.def into the table of wide texts by id.
 */
#include "OpenSSL/TlsMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "OpenSSL/TlsMessages.def"
#undef MESSAGE
};

const MessageList kTlsMessages = kTexts;
