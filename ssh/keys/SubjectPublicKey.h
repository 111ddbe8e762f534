#pragma once

#include "ssh/keys/PublicKey.h"

namespace SSH2 {

// The key that an X.509 certificate, in DER, certifies: RSA, DSA, ECDSA or Ed25519. Null for any
// other, and for bytes that are no certificate. Nothing is verified.
std::unique_ptr<PublicKey> ReadSubjectPublicKey(SSHPacket::Bytes certificate);

}  // namespace SSH2
