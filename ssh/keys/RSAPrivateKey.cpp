/*
 * Makes, imports, exports and uses RSA private keys with Crypto++. Generated and imported numbers
 * both pass through SetNumbers, which checks that they belong together before the private half is
 * set up. Signatures and version 1 challenges both go through ApplyRaw. Crypto++ reports trouble
 * by exceptions, which the function try blocks turn into the key's last error.
 */
#include "ssh/keys/RSAPrivateKey.h"

#include <cryptopp/nbtheory.h>

#include "CommonCrypto/CryptoMessages.h"
#include "CommonCrypto/Hasher.h"
#include "CommonCrypto/RandomSource.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/keys/RsaMessage.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

using CryptoPP::Integer;

namespace {

// Leaves the prime search from within, since a false from IsAcceptable would only move it on to
// the next candidate. Generate catches it apart from library errors and reports an abort.
class GenerationCancelled {};

// Chooses the primes that the exponent allows. It is asked about every candidate, which makes it
// the one place from which a search can tell its progress and be left.
class PrimeSelector final : public CryptoPP::PrimeSelector {
 public:
  PrimeSelector(const Integer& exponent, const PrivateKey::Progress& progress)
      : exponent_(exponent), progress_(progress) {}

  bool IsAcceptable(const Integer& candidate) const override {
    if (progress_ && !progress_()) throw GenerationCancelled();
    // The exponent has an inverse modulo p - 1 only if the two share no factor; without this,
    // Generate might find no d for its primes.
    return CryptoPP::RelativelyPrime(exponent_, candidate - 1);
  }

 private:
  // Both are references, so the selector must not outlive the exponent and the callback it was
  // given.
  const Integer& exponent_;
  const PrivateKey::Progress& progress_;
};

}  // namespace

bool RSAPrivateKey::Generate(int bits, const Progress& progress) try {
  constexpr int kDefaultBits = 3072, kMinBits = 1024;
  if (bits == 0) bits = kDefaultBits;
  if (bits < kMinBits || bits > static_cast<int>(RSAPublicKey::kMaxBits)) {
    return Fail(KeyError(msg::ParameterIncorrect));
  }
  CryptoPP::RandomNumberGenerator* random = GetCryptoRng();
  if (!random) return Fail(KeyError(msg::RandomSourceFailed));

  Numbers numbers;
  numbers.e = 65537;
  const PrimeSelector selector(numbers.e, progress);
  // Each prime gets half the bits, chosen so that the product has the full size: 1536 bits each
  // for a modulus of 3072.
  const auto parameters = CryptoPP::MakeParametersForTwoPrimesOfEqualSize(bits)(
      CryptoPP::Name::PointerToPrimeSelector(), selector.GetSelectorPointer());
  numbers.p.GenerateRandom(*random, parameters);
  numbers.q.GenerateRandom(*random, parameters);
  numbers.n = numbers.p * numbers.q;
  // With p = 11, q = 17 and e = 3, the LCM of 10 and 16 is 80 and d is 27, as 81 leaves 1. iqmp is
  // then 2, since 2 * 17 = 34 leaves 1 modulo 11.
  numbers.d = numbers.e.InverseMod(CryptoPP::LCM(numbers.p - 1, numbers.q - 1));
  numbers.iqmp = numbers.q.InverseMod(numbers.p);
  return SetNumbers(numbers);
} catch (const GenerationCancelled&) {
  return Fail(KeyError(msg::OperationAborted));
} catch (const CryptoPP::Exception& exception) {
  return Fail(CryptoError(exception));
}

// The sizes come first: all that follows costs as much as the numbers are long.
bool RSAPrivateKey::SetNumbers(const Numbers& numbers) {
  const auto& [n, e, d, iqmp, p, q] = numbers;
  if (!public_.SetNumbers(n, e)) return Fail(public_.GetLastError());
  // The order matters: p and q must be known to exceed 1 before anything is divided by p - 1 or q
  // - 1. Testing d against each prime separately accepts it whether it was made with the LCM or
  // with the product of p - 1 and q - 1: for 11, 17 and 3, both 27 and 107 pass.
  const bool isKey = d < n && p > 1 && q > 1 && p < n && q < n && iqmp < p && p * q == n &&
                     e * d % (p - 1) == 1 && e * d % (q - 1) == 1 && iqmp * q % p == 1;
  if (!isKey) return Fail(KeyError(msg::FileFormatIncorrect));
  // The key formats carry no d modulo p - 1 and q - 1, so these two are worked out here.
  private_.Initialize(n, e, d, p, q, d % (p - 1), d % (q - 1), iqmp);
  return true;
}

bool RSAPrivateKey::ImportOpenSSHPrivate(SSHPacket& values) try {
  SSHPacketNoThrowScope quiet(values);
  SSHPacket::Bytes name;
  Numbers numbers;
  if (!values.GetStringInPlace(&name) || AsText(name) != "ssh-rsa") {
    return Fail(KeyError(msg::FileFormatIncorrect));
  }
  // Here n comes before e, the reverse of the public blob. ExportOpenSSHPrivate has to write the
  // same order.
  for (Integer* number :
       {&numbers.n, &numbers.e, &numbers.d, &numbers.iqmp, &numbers.p, &numbers.q}) {
    if (!values.GetMPInt(number)) return Fail(KeyError(msg::FileFormatIncorrect));
  }
  return SetNumbers(numbers);
} catch (const CryptoPP::Exception& exception) {
  return Fail(CryptoError(exception));
}

void RSAPrivateKey::ExportOpenSSHPrivate(SSHPacket& out) const {
  out.SetSensitive();
  out.PutString("ssh-rsa");
  for (const Integer* number :
       {&private_.GetModulus(), &private_.GetPublicExponent(), &private_.GetPrivateExponent(),
        &private_.GetMultiplicativeInverseOfPrime2ModPrime1(), &private_.GetPrime1(),
        &private_.GetPrime2()}) {
    out.PutMPInt(*number);
  }
}

VString RSAPrivateKey::GetSignatureAlgorithms(bool allowSshRsa) const {
  return allowSshRsa ? "rsa-sha2-512,rsa-sha2-256,ssh-rsa" : "rsa-sha2-512,rsa-sha2-256";
}

bool RSAPrivateKey::ApplyRaw(SecureBytes& output, SSHPacket::Bytes input) try {
  CryptoPP::RandomNumberGenerator* random = GetCryptoRng();
  if (!random) return Fail(KeyError(msg::RandomSourceFailed));
  const Integer value(input.data(), input.size());
  // The operation works modulo n, so a larger number could not be recovered from its result.
  if (value >= public_.GetModulus()) return Fail(KeyError(msg::ParameterIncorrect));
  output.New(public_.GetModulusLength());
  // The random source is for blinding, which hides the input from timing. Encode fills the whole
  // buffer, with zeros in front of a short result.
  private_.CalculateInverse(*random, value).Encode(output.data(), output.size());
  return true;
} catch (const CryptoPP::Exception& exception) {
  return Fail(CryptoError(exception));
}

bool RSAPrivateKey::Sign(SSHPacket::Bytes data, SSHPacket& signature) {
  const VString name = GetSignatureAlgorithm().IsEmpty() ? "ssh-rsa" : GetSignatureAlgorithm();
  const auto message = EncodeRsaMessage(name, data, public_.GetModulusLength());
  if (message.empty()) return Fail(KeyError(msg::AlgorithmNotSupported).With(name));
  SecureBytes value;
  if (!ApplyRaw(value, message)) return false;
  // Written only after the operation has succeeded, so a failure leaves the packet as it was.
  signature.PutString(name);
  signature.PutString(value);
  return true;
}

// The deciphered challenge ends with the server's random bytes.
bool RSAPrivateKey::AnswerSsh1Challenge(SSHPacket::Bytes sessionId, SSHPacket::Bytes challenge,
                                        SSHPacket& answer) {
  constexpr size_t kRandomLength = 32;
  SecureBytes plain;
  if (!ApplyRaw(plain, challenge)) return false;
  // Keeps the pointer below inside the buffer. With a modulus of 128 bytes, bytes 96 to 127 are
  // hashed, followed by the session id.
  if (plain.size() < kRandomLength) return Fail(KeyError(msg::ParameterIncorrect));
  CryptUtils::Hasher md5("md5");
  md5.Update(plain.end() - kRandomLength, kRandomLength);
  md5.Update(sessionId.data(), sessionId.size());
  uint8_t digest[16];
  if (!md5.Final(digest, sizeof digest)) return Fail(KeyError(msg::KeyFileInternalError));
  answer.PutBytes(digest, sizeof digest);
  return true;
}

}  // namespace SSH2
