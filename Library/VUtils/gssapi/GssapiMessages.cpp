/*
 * Builds the table of GSSAPI message texts from the entries in GssapiMessages.def.
 */
#include "Library/VUtils/gssapi/GssapiMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "Library/VUtils/gssapi/GssapiMessages.def"
#undef MESSAGE
};

const MessageList kGssapiMessages = kTexts;
