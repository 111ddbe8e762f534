#pragma once

#include "ssh/keys/KeyStore.h"

namespace SSH2 {

// The opener for names of tokens (Pkcs11StoreName.h). Its store has a key for every certificate on
// the provider's tokens that SSH can use, or the one with the serial number that the name gives.
// The passphrase is the token's PIN. A key can sign until the store moves on to another token, also
// when the store is gone.
KeyStorePointer OpenPkcs11Store(const wchar_t* name, KeyStoreOptions options,
                                VReportMessageParams& error);

}  // namespace SSH2
