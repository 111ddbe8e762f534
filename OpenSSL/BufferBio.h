#pragma once

#include <span>

#include "Library/VUtils/objects/IBuffer.h"
#include "OpenSSL/Owned.h"

namespace OpenSSL {

// The network as OpenSSL sees it during one call: it takes what it needs from the front of `input`
// and appends its records to `output`. No byte is kept in between.
struct Wire {
  std::span<const uint8_t> input;
  IBuffer* output = nullptr;
};

// Reads and writes through whichever Wire `*current` points to at the time.
BIO* CreateBufferBio(Wire** current);

}  // namespace OpenSSL
