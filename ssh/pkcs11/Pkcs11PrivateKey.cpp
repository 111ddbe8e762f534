#include "ssh/pkcs11/Pkcs11PrivateKey.h"

#include "CommonCrypto/ConfigString.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/pkcs11/TokenSignature.h"

namespace SSH2 {

Pkcs11PrivateKey::Pkcs11PrivateKey(const Pkcs11Certificate& certificate, VUnicodeString storeName,
                                   const wchar_t* pin)
    : certificate_(certificate), storeName_(std::move(storeName)) {
  if (pin) EncipherConfigString(protectedPin_, pin);
}

std::unique_ptr<PrivateKey> Pkcs11PrivateKey::Clone() const {
  return std::make_unique<Pkcs11PrivateKey>(*this);
}

void Pkcs11PrivateKey::SetCompatibilityFlags(uint32_t word) {
  PrivateKey::SetCompatibilityFlags(word);
  certificate_.SetCompatibilityFlags(word);
}

bool Pkcs11PrivateKey::Sign(SSHPacket::Bytes data, SSHPacket& signature) {
  const VString name =
      GetSignatureAlgorithm().IsEmpty() ? GetAlgorithmName() : GetSignatureAlgorithm();
  VReportMessageParams error;
  return SignOnToken(certificate_.GetSession(), certificate_.GetId(), CutCertificateEnding(name),
                     data, signature, error) ||
         Fail(error);
}

bool Pkcs11PrivateKey::Generate(int, const Progress&) {
  return Fail(KeyError(msg::CallNotImplemented));
}

bool Pkcs11PrivateKey::ImportOpenSSHPrivate(SSHPacket&) {
  return Fail(KeyError(msg::CallNotImplemented));
}

}  // namespace SSH2
