#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The words of the protocol. They are ASCII, whatever the session's locale thinks of letters.

bool IsWord(std::string_view text, std::string_view word);  // without regard to case
bool BeginsWithWord(std::string_view text, std::string_view word);
std::string ToUpper(std::string_view text);
std::string_view SkipSpace(std::string_view text);

// Takes the text before the first `separator` off `text`, and the separator too. Nothing, with
// `text` as it was, when there is none.
std::optional<std::string_view> TakeUpTo(std::string_view& text, char separator);
// The same, but all of it when there is none.
std::string_view TakeField(std::string_view& text, char separator);

// Digits alone.
std::optional<uint64_t> ParseDigits(std::string_view text, int base = 10);
// White space and a plus sign may stand before them.
std::optional<uint64_t> ParseNumber(std::string_view text);
