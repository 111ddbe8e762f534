/*
 * Expands the entries of CryptoMessages.def into a table of ids and wide texts.
 */
#include "CommonCrypto/CryptoMessages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "CommonCrypto/CryptoMessages.def"
#undef MESSAGE
};

const MessageList kCryptoMessages = kTexts;
