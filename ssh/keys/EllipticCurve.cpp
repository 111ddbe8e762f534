/*
 * Keeps a constant table of three curves and finds one by its algorithm name or object identifier.
 * Beside its names and size, an entry has three function pointers, instantiated from templates for
 * its curve and hash, so callers can use any curve without knowing those types. The pointers also
 * let the table be constexpr: Crypto++ parameters are built when a function first asks for them.
 */
#include "ssh/keys/EllipticCurve.h"

#include <cryptopp/oids.h>
#include <cryptopp/sha.h>

#include <algorithm>

namespace SSH2 {

using CryptoPP::ECDSA;
using CryptoPP::ECP;

// Each curve gets its own instance, built on the first call; if threads meet there, one builds it
// and the others wait.
template <CryptoPP::OID (*kOid)()>
static const CurveParameters& GetParameters() {
  static const CurveParameters parameters(kOid());
  return parameters;
}

// Verifying is faster with precomputed powers of the base point: the first verification already
// saves more time than they take. Signing gains nothing by them.
template <CryptoPP::OID (*kOid)()>
static const CurveParameters& GetParametersToVerify() {
  // Precompute changes the object, so it works on a local one; the static is complete and constant
  // by the time a caller sees it.
  static const CurveParameters parameters = [] {
    constexpr unsigned kPowers = 16;
    CurveParameters prepared(kOid());
    prepared.Precompute(kPowers);
    return prepared;
  }();
  return parameters;
}

template <CryptoPP::OID (*kOid)(), class Hash>
static std::unique_ptr<CryptoPP::PK_Verifier> CreateVerifier(const ECP::Point& point) {
  return std::make_unique<typename ECDSA<ECP, Hash>::Verifier>(GetParametersToVerify<kOid>(),
                                                               point);
}

template <CryptoPP::OID (*kOid)(), class Hash>
static std::unique_ptr<CryptoPP::PK_Signer> CreateSigner(const CryptoPP::Integer& exponent) {
  return std::make_unique<typename ECDSA<ECP, Hash>::Signer>(GetParameters<kOid>(), exponent);
}

// Curve and hash are given once here, so that verifier and signer can't differ in them.
template <CryptoPP::OID (*kOid)(), class Hash>
static constexpr EllipticCurve MakeCurve(const char* name, const char* algorithm, const char* oid,
                                         int bits) {
  return {name,
          algorithm,
          oid,
          bits,
          GetParameters<kOid>,
          CreateVerifier<kOid, Hash>,
          CreateSigner<kOid, Hash>};
}

static constexpr EllipticCurve kCurves[] = {
    MakeCurve<CryptoPP::ASN1::secp256r1, CryptoPP::SHA256>("nistp256", "ecdsa-sha2-nistp256",
                                                           "1.2.840.10045.3.1.7", 256),
    MakeCurve<CryptoPP::ASN1::secp384r1, CryptoPP::SHA384>("nistp384", "ecdsa-sha2-nistp384",
                                                           "1.3.132.0.34", 384),
    MakeCurve<CryptoPP::ASN1::secp521r1, CryptoPP::SHA512>("nistp521", "ecdsa-sha2-nistp521",
                                                           "1.3.132.0.35", 521),
};

// Compares the text and not the pointers, and case counts. The result points into kCurves, so it
// stays valid and nobody has to free it.
static const EllipticCurve* Find(const char* EllipticCurve::*member, std::string_view value) {
  const auto found = std::ranges::find_if(
      kCurves, [&](const EllipticCurve& curve) { return curve.*member == value; });
  return found != std::end(kCurves) ? found : nullptr;
}

const EllipticCurve* FindCurveByAlgorithm(std::string_view algorithm) {
  return Find(&EllipticCurve::algorithm, algorithm);
}

const EllipticCurve* FindCurveByOid(std::string_view oid) {
  return Find(&EllipticCurve::oid, oid);
}

}  // namespace SSH2
