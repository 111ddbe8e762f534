#pragma once

#include "ssh/keys/KeyBytes.h"

namespace SSH2 {

// The private keys of PEM files (PKCS #1, OpenSSL's DSA form, RFC 5915), from and to the values of
// openssh-key-v1, name included. False for values that aren't such a key's.
struct PemKeyKind {
  bool (*toValues)(SSHPacket::Bytes der, SSHPacket& values);
  bool (*toDer)(SSHPacket& values, SSHPacket& der);
};

extern const PemKeyKind kPemRsa, kPemDsa, kPemEc;

}  // namespace SSH2
