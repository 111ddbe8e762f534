// Random inputs for comparisons with another implementation, the same in every run.

#pragma once

#include <cstdint>
#include <random>
#include <vector>

class RandomInput {
 public:
  size_t Number(size_t below) { return engine_() % below; }

  std::vector<uint8_t> Bytes(size_t length) {
    std::vector<uint8_t> bytes(length);
    for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(engine_());
    return bytes;
  }

  // Calls `use` (offset, length) for pieces that cover `length` bytes.
  template <typename Use>
  void Divide(size_t length, Use use) {
    for (size_t offset = 0; offset < length;) {
      const size_t piece = std::min(length - offset, Number(Number(4) == 0 ? 2000 : 70));
      use(offset, piece);
      offset += piece;
    }
  }

 private:
  std::mt19937_64 engine_;
};
