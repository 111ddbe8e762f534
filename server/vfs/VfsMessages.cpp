/*
 * Builds the message table from the list that also gives the header its ids, so an entry added
 * there appears in both.
 */
#include "server/vfs/VfsMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "server/vfs/VfsMessages.def"
#undef MESSAGE
};

const MessageList kVfsMessages = kTexts;
