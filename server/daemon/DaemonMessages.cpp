#include "server/daemon/DaemonMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/daemon/DaemonMessages.def"
#undef MESSAGE
};

const MessageList kDaemonMessages = kTexts;
