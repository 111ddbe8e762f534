#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

// Which part of a file the body of a request carries: «bytes 0-99/1000». Either half may be "*".
struct ContentRange {
  struct Range {
    uint64_t first, last;
  };
  std::optional<Range> range;
  std::optional<uint64_t> total;

  static std::optional<ContentRange> Parse(std::string_view value);
  bool Accepts(uint64_t length) const;  // whether a body of this length fits
};
