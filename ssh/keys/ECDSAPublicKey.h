/*
 * Binds a public point to a curve that is chosen at construction. The curve supplies the names,
 * the sizes and the verifier; the point comes from ReadValues or, for a new private key, from
 * SetPoint.
 */
#pragma once

#include "ssh/keys/EllipticCurve.h"
#include "ssh/keys/PlainPublicKey.h"

namespace SSH2 {

class ECDSAPublicKey final : public PlainPublicKey {
 public:
  // Keeps only a pointer, shared by clones, so the curve must outlive them all; the entries that
  // FindCurveByAlgorithm returns are static.
  explicit ECDSAPublicKey(const EllipticCurve& curve) : curve_(&curve) {}

  std::unique_ptr<PublicKey> Clone() const override {
    return std::make_unique<ECDSAPublicKey>(*this);
  }
  VString GetAlgorithmName() const override { return curve_->algorithm; }
  int GetBitSize() const override { return curve_->bits; }
  void PutValues(SSHPacket& out) const override;

  const EllipticCurve& GetCurve() const { return *curve_; }
  void SetPoint(const CryptoPP::ECP::Point& point) { point_ = point; }
  const CryptoPP::ECP::Point& GetPoint() const { return point_; }
  std::vector<uint8_t> EncodePoint() const;

 protected:
  bool ReadValues(SSHPacket& values) override;
  bool VerifyValue(std::string_view name, SSHPacket::Bytes data,
                   SSHPacket::Bytes signature) const override;

 private:
  const EllipticCurve* curve_;
  CryptoPP::ECP::Point point_;  // at infinity until imported
};

}  // namespace SSH2
