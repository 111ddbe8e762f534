#include "ssh/algorithms/AlgorithmMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "ssh/algorithms/AlgorithmMessages.def"
#undef MESSAGE
};

const MessageList kAlgorithmMessages = kTexts;
