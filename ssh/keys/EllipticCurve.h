#pragma once

#include <cryptopp/eccrypto.h>
#include <cryptopp/ecp.h>

#include <memory>
#include <string_view>

namespace SSH2 {

using CurveParameters = CryptoPP::DL_GroupParameters_EC<CryptoPP::ECP>;

// A curve of RFC 5656, with the hash that its signatures use.
struct EllipticCurve {
  const char* name;       // «nistp256»
  const char* algorithm;  // «ecdsa-sha2-nistp256»
  const char* oid;
  int bits;

  const CurveParameters& (*getParameters)();
  std::unique_ptr<CryptoPP::PK_Verifier> (*createVerifier)(const CryptoPP::ECP::Point& point);
  std::unique_ptr<CryptoPP::PK_Signer> (*createSigner)(const CryptoPP::Integer& exponent);

  // Of a coordinate, a private value and each half of a signature.
  size_t GetNumberLength() const { return static_cast<size_t>(bits + 7) / 8; }
};

// Null for a name that isn't known.
const EllipticCurve* FindCurveByAlgorithm(std::string_view algorithm);
const EllipticCurve* FindCurveByOid(std::string_view oid);

}  // namespace SSH2
