/*
 * Ties the names of key exchanges to the code that runs them. Each table row pairs a name with a
 * hash and a factory for the arithmetic, and the two Register functions turn rows into callbacks
 * that build a new method object for a transport. Rows for GSSAPI hold only the start of a name,
 * which is completed for each mechanism found at run time.
 */
#include "ssh/kex/KexMethods.h"

#include <cryptopp/oids.h>

#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/text/Base64Codec.h"
#include "Library/VUtils/text/ObjectIdentifier.h"
#include "ssh/algorithms/AlgorithmTables.h"
#include "ssh/kex/Curve25519DiffieHellmanImpl.h"
#include "ssh/kex/DiffieHellman.h"
#include "ssh/kex/DiffieHellmanGroupExchange.h"
#include "ssh/kex/DiffieHellmanImpl.h"
#include "ssh/kex/EllipticCurveDiffieHellmanImpl.h"
#include "ssh/kex/GssapiDiffieHellman.h"
#include "ssh/kex/StandardPrimes.h"

namespace SSH2 {
namespace {

// The size is a template argument because KeyAgreementFactory is a plain function pointer and
// can't carry a captured value. Each size thus becomes a function of its own.
template <unsigned kBits>
std::unique_ptr<KeyAgreement> PrimeField() {
  return std::make_unique<DiffieHellmanImpl>(GetStandardPrime(kBits), 2);
}

// Takes the function that returns the curve's identifier, not the identifier itself, so the table
// stays constexpr and the OID is built only when an agreement is made.
template <CryptoPP::OID (*kCurve)()>
std::unique_ptr<KeyAgreement> Curve() {
  return std::make_unique<EllipticCurveDiffieHellmanImpl>(kCurve());
}

std::unique_ptr<KeyAgreement> Curve25519() {
  return std::make_unique<Curve25519DiffieHellmanImpl>();
}

// Marks the rows without a fixed group. RegisterKexMethods tests for it before it would pass the
// factory on.
constexpr KeyAgreementFactory kGroupExchange = nullptr;

struct Method {
  const char* name;
  const char* hash;
  KeyAgreementFactory createAgreement;
};
constexpr Method kMethods[] = {
    {"diffie-hellman-group-exchange-sha256", "sha256", kGroupExchange},
    {"diffie-hellman-group-exchange-sha1", "sha1", kGroupExchange},
    {"diffie-hellman-group15-sha512", "sha512", PrimeField<3072>},
    {"diffie-hellman-group16-sha512", "sha512", PrimeField<4096>},
    {"diffie-hellman-group17-sha512", "sha512", PrimeField<6144>},
    {"diffie-hellman-group18-sha512", "sha512", PrimeField<8192>},
    {"diffie-hellman-group14-sha256", "sha256", PrimeField<2048>},
    {"diffie-hellman-group14-sha1", "sha1", PrimeField<2048>},
    {"diffie-hellman-group1-sha1", "sha1", PrimeField<1024>},
    {"ecdh-sha2-nistp256", "sha256", Curve<CryptoPP::ASN1::secp256r1>},
    {"ecdh-sha2-nistp384", "sha384", Curve<CryptoPP::ASN1::secp384r1>},
    {"ecdh-sha2-nistp521", "sha512", Curve<CryptoPP::ASN1::secp521r1>},
    {"curve25519-sha256", "sha256", Curve25519},
    {"curve25519-sha256@libssh.org", "sha256", Curve25519},
};

// Each exists once for every mechanism, whose identifier gives the name's ending (RFC 4462).
constexpr Method kGssapiMethods[] = {
    {"gss-group16-sha512-", "sha512", PrimeField<4096>},
    {"gss-group14-sha256-", "sha256", PrimeField<2048>},
    {"gss-group14-sha1-", "sha1", PrimeField<2048>},
};

// The identifier is hashed in its DER form, with tag and length, as RFC 4462 demands; without them
// the peer would compute another name. The 16 bytes of the digest become 24 characters of Base64,
// so "gss-group14-sha1-" grows from 17 characters to 41.
VString MakeNameEnding(const VString& mechanism) {
  const VString der = VOidFromText(mechanism.c_str(), /*withHeader=*/true);
  uint8_t digest[16];
  size_t length = sizeof(digest);
  ComputeDigest(der.c_str(), der.length(), "md5", digest, &length);
  return Base64Codec::EncodeToString(digest, length);
}

}  // namespace

void RegisterKexMethods() {
  for (const Method& method : kMethods) {
    // Capturing the row by reference is sound because the table has static storage and outlives
    // every callback.
    RegisterKexMethod(
        method.name, [&method](IKexTransport& transport, const char*) -> KexMethodPointer {
          if (method.createAgreement == kGroupExchange) {
            return MakeObject<DiffieHellmanGroupExchange>(transport, method.hash);
          }
          return MakeObject<DiffieHellman>(transport, method.hash, method.createAgreement);
        });
  }
}

void RegisterGssapiKexMethods() {
  std::vector<VString> mechanisms;
  VGssapiUserContext().GetMechanisms(mechanisms);
  // RFC 4462 forbids SPNEGO as the mechanism of a key exchange, as it would negotiate a second
  // time inside the SSH negotiation.
  std::erase(mechanisms, kSpnegoMechanism);
  for (const VString& mechanism : mechanisms) {
    for (const Method& method : kGssapiMethods) {
      const VString name = method.name + MakeNameEnding(mechanism);
      // The mechanism is captured by copy, since the vector it comes from is gone when this
      // function returns; the row is static and needs no copy.
      RegisterKexMethod(name.c_str(), [&method, mechanism](auto& transport, const char* ownName) {
        return KexMethodPointer(MakeObject<GssapiDiffieHellman>(transport, ownName, method.hash,
                                                                method.createAgreement, mechanism));
      });
      AddKexAlgorithm(name.c_str(), name.c_str());
    }
  }
}

}  // namespace SSH2
