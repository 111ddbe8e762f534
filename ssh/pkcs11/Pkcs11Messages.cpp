#include "ssh/pkcs11/Pkcs11Messages.h"

static constexpr MessageText kTexts[] = {
#define MESSAGE(id, name, text) {id, L##text},
#include "ssh/pkcs11/Pkcs11Messages.def"
#undef MESSAGE
};

const MessageList kPkcs11Messages = kTexts;
