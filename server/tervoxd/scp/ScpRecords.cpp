#include "server/tervoxd/scp/ScpRecords.h"

#include <charconv>
#include <cinttypes>
#include <cstdio>

template <class Number>
static bool TakeNumber(std::string_view& text, Number& number, int base = 10) {
  const char* const end = text.data() + text.size();
  const auto [rest, error] = std::from_chars(text.data(), end, number, base);
  if (error != std::errc()) return false;
  text = {rest, end};
  return true;
}

static bool TakeBlank(std::string_view& text) {
  if (!text.starts_with(' ')) return false;
  text.remove_prefix(1);
  return true;
}

static bool IsPlainName(std::string_view name) {
  constexpr std::string_view kForbidden("/\0", 2);
  return !name.empty() && name != "." && name != ".." &&
         name.find_first_of(kForbidden) == name.npos;
}

bool ParseScpTimes(std::string_view line, ScpTimes& times) {
  uint32_t microseconds;
  line.remove_prefix(1);
  return TakeNumber(line, times.modified) && TakeBlank(line) && TakeNumber(line, microseconds) &&
         TakeBlank(line) && TakeNumber(line, times.accessed) && TakeBlank(line) &&
         TakeNumber(line, microseconds);
}

bool ParseScpItem(std::string_view line, ScpItem& item) {
  line.remove_prefix(1);
  if (!TakeNumber(line, item.mode, 8) || !TakeBlank(line) || !TakeNumber(line, item.size) ||
      !TakeBlank(line) || !IsPlainName(line)) {
    return false;
  }
  item.mode &= 07777;
  item.name = line;
  return true;
}

std::string FormatScpTimes(const ScpTimes& times) {
  return "T" + std::to_string(times.modified) + " 0 " + std::to_string(times.accessed) + " 0\n";
}

std::string FormatScpItem(char type, const ScpItem& item) {
  char start[40];
  snprintf(start, sizeof start, "%c%04o %" PRIu64 " ", type, item.mode, item.size);
  return start + item.name + "\n";
}
