#pragma once

#include "ssh/keys/PublicKey.h"
#include "ssh/pkcs11/TokenSession.h"

namespace SSH2 {

// The key in a token's public-key object: RSA, DSA or ECDSA. Null with the error set.
std::unique_ptr<PublicKey> ReadTokenPublicKey(const TokenSession& session, cryptoki::Number object,
                                              VReportMessageParams& error);

}  // namespace SSH2
