/*
 * Builds the table of host-key message texts, as wide strings, from the shared .def list.
 */
#include "ssh/client/hostkeys/HostKeyMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "ssh/client/hostkeys/HostKeyMessages.def"
#undef MESSAGE
};

const MessageList kSshHostKeyMessages = kTexts;
