#include "ssh/keys/PlainPublicKey.h"

#include <cryptopp/cryptlib.h>

#include "ssh/keys/KeyBytes.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

bool PlainPublicKey::ImportBlob(SSHPacket& blob) {
  SSHPacketNoThrowScope quiet(blob);
  SSHPacket::Bytes name;
  if (!blob.GetStringInPlace(&name) || AsText(name) != GetAlgorithmName()) {
    return Fail(KeyError(msg::HostKeyUnusable));
  }
  if (!ImportValues(blob)) return false;
  return blob.GetRemaining() == 0 || Fail(KeyError(msg::HostKeyUnusable));
}

bool PlainPublicKey::ImportValues(SSHPacket& values) try {
  SSHPacketNoThrowScope quiet(values);
  return ReadValues(values) || Fail(KeyError(msg::HostKeyUnusable));
} catch (const CryptoPP::Exception& exception) {
  return Fail(CryptoError(exception));
}

void PlainPublicKey::GetBlob(SSHPacket& out) const {
  out.PutString(GetAlgorithmName());
  PutValues(out);
}

bool PlainPublicKey::Verify(SSHPacket::Bytes data, SSHPacket::Bytes signature) try {
  SSHPacket packet = SSHPacket::View(signature);
  SSHPacketNoThrowScope quiet(packet);
  SSHPacket::Bytes name, value;
  const std::string_view wanted = GetSignatureAlgorithm();
  const bool isValid = packet.GetStringInPlace(&name) && packet.GetStringInPlace(&value) &&
                       packet.GetRemaining() == 0 && (wanted.empty() || AsText(name) == wanted) &&
                       VerifyValue(AsText(name), data, value);
  return isValid || Fail(KeyError(msg::SignatureInvalid));
} catch (const CryptoPP::Exception& exception) {
  return Fail(CryptoError(exception));
}

}  // namespace SSH2
