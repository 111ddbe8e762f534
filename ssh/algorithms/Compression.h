#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace SSH2 {

// The compressed stream of one direction, which runs through all its packets until the next key
// change. A delayed one ("zlib@openssh.com") isn't used before it was activated, when the log-in is
// done, and stays active when its stream begins anew.
class Compressor {
 public:
  virtual ~Compressor() = default;
  virtual bool Initialize(int level) = 0;  // begins the stream anew
  virtual bool IsDelayed() const = 0;
  virtual void Activate() = 0;
  // Appends to `out` all that the other side needs to have the whole payload.
  virtual bool Compress(std::span<const uint8_t> payload, std::vector<uint8_t>& out) = 0;
};

class Decompressor {
 public:
  virtual ~Decompressor() = default;
  virtual bool Initialize() = 0;
  virtual bool IsDelayed() const = 0;
  virtual void Activate() = 0;
  // Appends to `out`. False for a broken stream, and for a payload that unfolds to more than
  // `limit` bytes.
  virtual bool Inflate(std::span<const uint8_t> payload, size_t limit,
                       std::vector<uint8_t>& out) = 0;
};

// Nothing for "none" and for unknown names.
std::unique_ptr<Compressor> CreateCompressor(const char* name);
std::unique_ptr<Decompressor> CreateDecompressor(const char* name);

}  // namespace SSH2
