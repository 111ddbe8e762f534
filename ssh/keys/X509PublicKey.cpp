/*
 * Holds a certificate as bare bytes: import takes everything unread in the packet, and
 * verification fails for any signature.
 */
#include "ssh/keys/X509PublicKey.h"

#include "ssh/keys/KeyErrors.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

bool X509PublicKey::ImportBlob(SSHPacket& blob) {
  const SSHPacket::Bytes bytes = blob.GetUnread();
  certificate_.assign(bytes.begin(), bytes.end());
  return blob.Skip(bytes.size());
}

bool X509PublicKey::Verify(SSHPacket::Bytes, SSHPacket::Bytes) {
  return Fail(KeyError(msg::SignatureInvalid));
}

}  // namespace SSH2
