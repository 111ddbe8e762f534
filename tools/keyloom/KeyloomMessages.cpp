/*
 * Builds keyloom's message table, pairing ids with wide texts from the .def list.
 */
#include "tools/keyloom/KeyloomMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "tools/keyloom/KeyloomMessages.def"
#undef MESSAGE
};

const MessageList kKeyloomMessages = kTexts;
