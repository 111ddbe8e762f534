#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

// The header "Content-Range" of an upload form: which part of the file it carries, as in
// «bytes 0-99/1000». Either half may be "*".
struct ContentRange {
  struct Range {
    uint64_t first, last;
  };
  std::optional<Range> range;
  std::optional<uint64_t> total;

  static std::optional<ContentRange> Parse(std::string_view value);
  bool Accepts(uint64_t length) const;  // whether a part of this length fits
};
