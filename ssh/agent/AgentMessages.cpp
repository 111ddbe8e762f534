#include "ssh/agent/AgentMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "ssh/agent/AgentMessages.def"
#undef MESSAGE
};

const MessageList kSshAgentMessages = kTexts;
