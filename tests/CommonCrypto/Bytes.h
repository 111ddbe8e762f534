#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <random>
#include <string_view>
#include <vector>

using Bytes = std::vector<uint8_t>;

inline Bytes FromHex(std::string_view hex) {
  const auto digit = [](char c) { return c <= '9' ? c - '0' : c - 'a' + 10; };
  Bytes bytes;
  for (size_t i = 0; i + 1 < hex.size(); i += 2) {
    bytes.push_back(static_cast<uint8_t>(digit(hex[i]) << 4 | digit(hex[i + 1])));
  }
  return bytes;
}

// Random inputs for comparisons with another implementation, the same in every run.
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
