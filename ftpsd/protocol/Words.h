#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Functions for the words of the protocol. They are ASCII, so the user's locale doesn't matter.

// Both ignore the case.
bool IsWord(std::string_view text, std::string_view word);
bool BeginsWith(std::string_view text, std::string_view beginning);

std::string ToUpper(std::string_view text);
std::string_view SkipSpace(std::string_view text);

// Takes the text before the first `separator` off `text`, and the separator, too. If there is none,
// returns nothing and leaves `text` as it is.
std::optional<std::string_view> TakeUpTo(std::string_view& text, char separator);
// Like TakeUpTo, but takes all of `text` if it has no separator.
std::string_view TakeField(std::string_view& text, char separator);

// Returns nothing unless the text consists of digits alone.
std::optional<uint64_t> ParseDigits(std::string_view text, int base = 10);
// Like ParseDigits, but accepts white space and a plus sign before the digits.
std::optional<uint64_t> ParseNumber(std::string_view text);
