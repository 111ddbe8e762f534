#pragma once

#include <cstddef>

#include "Library/VUtils/objects/IUnknown.h"

// A reference-counted block of bytes, of which the first GetDataLength() are in use.
class IBuffer : public IUnknown {
 public:
  virtual void* GetData() = 0;
  virtual const void* GetData() const = 0;
  virtual size_t GetCapacity() const = 0;
  virtual size_t GetDataLength() const = 0;
  // Throws std::overflow_error("SetDataLength") above the capacity; nothing changes then.
  virtual void SetDataLength(size_t length) = 0;
  // Adds `length` bytes; when `data` is null, the caller fills them in. `extra` tells how many more
  // are expected soon. Answers where the new bytes begin; null when the buffer can't grow.
  virtual void* Append(const void* data, size_t length, size_t extra = 0) = 0;
};
