#pragma once

#include "CommonCrypto/IRandomSource.h"
#include "CommonCrypto/SystemRandom.h"

// Gives salts and padding if the caller names no source. Despite its name the bytes are strong: the
// system is asked for every block, so there is no state to seed or to share.
class VWeakRandomSource final : public VUnknown<IRandomSource> {
 public:
  bool GenerateBlock(uint8_t* out, size_t length) override { return ReadSystemRandom(out, length); }
  bool GenerateNonZeroBlock(uint8_t*, size_t) override { return false; }  // not offered
  bool Reseed(size_t) override { return true; }
  bool IncorporateEntropy(const void*, size_t) override { return true; }
};
