#include "server/tervoxd/scp/ScpRecords.h"

#include <algorithm>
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

// Clients understand no time before 1970.
std::string FormatScpTimes(const ScpTimes& times) {
  const auto format = [](int64_t time) {
    return std::to_string(std::max<int64_t>(time, 0)) + " 0";
  };
  return "T" + format(times.modified) + " " + format(times.accessed) + "\n";
}

std::string FormatScpItem(char type, const ScpItem& item) {
  char start[40];
  snprintf(start, sizeof start, "%c%04o %" PRIu64 " ", type, item.mode, item.size);
  return start + item.name + "\n";
}
