#include "ssh/keys/RSAPublicKey.h"

#include <cryptopp/nbtheory.h>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/keys/RsaAdapter.h"
#include "ssh/keys/RsaMessage.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

using CryptoPP::Integer;

bool RSAPublicKey::SetNumbers(const Integer& modulus, const Integer& exponent) {
  // No standard allows a longer exponent, and it costs as much as a long modulus.
  constexpr unsigned kMaxExponentBits = 256;
  const bool isKey = modulus.IsOdd() && modulus.BitCount() <= kMaxBits && exponent.IsOdd() &&
                     exponent >= 3 && exponent.BitCount() <= kMaxExponentBits && exponent < modulus;
  if (!isKey) return Fail(KeyError(msg::HostKeyUnusable));
  modulus_ = modulus;
  exponent_ = exponent;
  return true;
}

bool RSAPublicKey::ReadValues(SSHPacket& values) {
  Integer modulus, exponent;
  return values.GetMPInt(&exponent) && values.GetMPInt(&modulus) && SetNumbers(modulus, exponent);
}

void RSAPublicKey::PutValues(SSHPacket& out) const {
  out.PutMPInt(exponent_);
  out.PutMPInt(modulus_);
}

// The whole encoded message is compared: looking only for the digest in it lets signatures be
// forged. A short signature counts as one with zeros in front, which some peers leave out.
bool RSAPublicKey::VerifyValue(std::string_view name, SSHPacket::Bytes data,
                               SSHPacket::Bytes signature) const {
  const std::vector<uint8_t> expected = EncodeRsaMessage(name, data, GetModulusLength());
  if (expected.empty() || signature.empty() || signature.size() > expected.size()) return false;
  const Integer value(signature.data(), signature.size());
  return value < modulus_ && CryptoPP::ModularExponentiation(value, exponent_, modulus_) ==
                                 Integer(expected.data(), expected.size());
}

bool RSAPublicKey::ApplyRaw(uint8_t* output, SSHPacket::Bytes input) try {
  if (input.size() != GetModulusLength()) return Fail(KeyError(msg::ParameterIncorrect));
  const Integer value(input.data(), input.size());
  CryptoPP::ModularExponentiation(value, exponent_, modulus_).Encode(output, input.size());
  return true;
} catch (const CryptoPP::Exception& exception) {
  return Fail(CryptoError(exception));
}

bool RSAPublicKey::ImportFromAdapter(const SSH1::RsaAdapter& adapter) {
  const SSHPacket::Bytes modulus = adapter.GetModulus(), exponent = adapter.GetExponent();
  return SetNumbers({modulus.data(), modulus.size()}, {exponent.data(), exponent.size()});
}

void RSAPublicKey::ExportToAdapter(SSH1::RsaAdapter& adapter) const {
  adapter.Set(modulus_, exponent_);
}

}  // namespace SSH2
