#pragma once

#include <cstddef>
#include <cstdint>

#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/objects/VUnknownPointer.h"

// A source of random bytes.
class IRandomSource : public IUnknown {
 public:
  // False when the source failed; the bytes must not be used then.
  virtual bool GenerateBlock(uint8_t* out, size_t length) = 0;
  virtual bool GenerateNonZeroBlock(uint8_t* out, size_t length) = 0;
  // Mixes in at least `bytes` bytes from the system.
  virtual bool Reseed(size_t bytes) = 0;  // no program calls this yet
  virtual bool IncorporateEntropy(const void* data, size_t length) = 0;
};
