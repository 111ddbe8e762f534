#pragma once

#include "ssh/keys/KeyStore.h"

namespace SSH2 {

// The KeyStoreOpener for names of tokens (Pkcs11StoreName.h). Its store has a key for every
// certificate on the provider's tokens that SSH can use, or only for the one with the serial number
// that the name gives. The passphrase is the token's PIN. A key can still sign when the store has
// been released, but not when the store has moved on to another token.
KeyStorePointer OpenPkcs11Store(const wchar_t* name, KeyStoreOptions options,
                                VReportMessageParams& error);

}  // namespace SSH2
