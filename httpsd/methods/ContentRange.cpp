/*
 * Parses the value of a "Content-Range" header into an optional range and an optional total, and
 * checks the length of a part against them.
 */
#include "httpsd/methods/ContentRange.h"

#include "httpsd/text/AsciiText.h"

std::optional<ContentRange> ContentRange::Parse(std::string_view value) {
  constexpr std::string_view kUnit = "bytes";
  // For «bytes» alone, the substr below would start beyond the end and throw.
  if (!value.starts_with(kUnit) || value.size() == kUnit.size()) return std::nullopt;
  const auto [range, total] = Str::Cut(value.substr(kUnit.size() + 1), '/');
  if (!total) return std::nullopt;

  ContentRange parsed;
  parsed.total = Str::ToNumber(*total);
  if (!parsed.total && *total != "*") return std::nullopt;
  if (range == "*") return parsed;

  const auto [from, to] = Str::Cut(range, '-');
  const auto first = Str::ToNumber(from), last = Str::ToNumber(to.value_or(""));
  // `last` is inclusive, so with a total of 1000 it is at most 999. It stays below UINT64_MAX even
  // without a total, so the +1 in Accepts can't overflow.
  if (!first || !last || *last < *first || *last >= parsed.total.value_or(UINT64_MAX)) {
    return std::nullopt;
  }
  parsed.range = {*first, *last};
  return parsed;
}

bool ContentRange::Accepts(uint64_t length) const {
  if (total && *total < length) return false;
  return !range || range->last - range->first + 1 == length;
}
