#include "httpsd/message/ContentDisposition.h"

#include <algorithm>

#include "httpsd/text/UrlText.h"
#include "httpsd/text/VTextCodec.h"

namespace {

using Parameters = decltype(ContentDisposition::parameters);

// The characters that may stand in a token, besides letters and digits.
constexpr std::string_view kTokenMarks = "!#$%&'*+-.^_`|~";
constexpr std::string_view kCharsetMarks = "!#$%&+-^_`{}~";
constexpr std::string_view kValueMarks = "!#$&+-.^_`|~%";

class HttpHeaderTokenizer {
 public:
  explicit HttpHeaderTokenizer(std::string_view value) : rest_(value) {}

  bool IsAtEnd() {
    SkipSpaces();
    return rest_.empty();
  }

  bool Take(char mark) {
    SkipSpaces();
    if (!rest_.starts_with(mark)) return false;
    rest_.remove_prefix(1);
    return true;
  }

  std::string_view ReadRun(std::string_view marks) {
    SkipSpaces();
    const auto end = std::ranges::find_if_not(rest_, [marks](char ch) {
      return (ch >= 'a' && ch <= 'z') || (ch >= 'A' && ch <= 'Z') || (ch >= '0' && ch <= '9') ||
             marks.find(ch) != marks.npos;
    });
    const std::string_view run(rest_.begin(), end);
    rest_.remove_prefix(run.size());
    return run;
  }

  // A backslash is an escape only before a quote: browsers send other backslashes of a name as they
  // are.
  std::optional<std::string> ReadUpTo(char quote) {
    std::string text;
    for (; !rest_.empty() && rest_.front() != quote; rest_.remove_prefix(1)) {
      if (rest_.starts_with("\\\"")) rest_.remove_prefix(1);
      text += rest_.front();
    }
    return Take(quote) ? std::optional(text) : std::nullopt;
  }

 private:
  void SkipSpaces() {
    while (rest_.starts_with(' ')) rest_.remove_prefix(1);
  }

  std::string_view rest_;
};

std::optional<std::string> ReadPlainValue(HttpHeaderTokenizer& tokens) {
  if (tokens.Take('"')) return tokens.ReadUpTo('"');
  const std::string_view token = tokens.ReadRun(kTokenMarks);
  if (token.empty() || token.ends_with('*')) return std::nullopt;
  return std::string(token);
}

// Reads «UTF-8'en'%E2%82%AC». Returns an empty text if the value has this form but can't be
// decoded.
std::optional<std::string> ReadExtendedValue(HttpHeaderTokenizer& tokens) {
  const std::string_view characterSet = tokens.ReadRun(kCharsetMarks);
  if (!tokens.Take('\'') || !tokens.ReadUpTo('\'')) return std::nullopt;
  const std::string_view encoded = tokens.ReadRun(kValueMarks);
  const auto codec = VTextCodec::Create(characterSet);
  if (!codec || !HasWholeEscapes(encoded)) return "";
  return codec->Decode(PercentDecode(encoded)).value_or("");
}

bool ReadParameter(HttpHeaderTokenizer& tokens, Parameters& parameters) {
  if (!tokens.Take(';')) return false;
  const std::string_view name = tokens.ReadRun(kTokenMarks);
  if (name.empty() || !tokens.Take('=')) return false;
  const bool isExtended = name.ends_with('*');
  const auto value = isExtended ? ReadExtendedValue(tokens) : ReadPlainValue(tokens);
  if (!value) return false;
  // Leaves out an extended value that can't be decoded. A repeated parameter is an error.
  return (isExtended && value->empty()) || parameters.emplace(name, *value).second;
}

// «filename*0», «filename*1» and so on become «filename».
Parameters JoinSections(const Parameters& written) {
  Parameters parameters;
  std::map<std::string_view, std::map<uint64_t, std::string_view>, Str::less_NoCase> sections;
  for (const auto& [name, value] : written) {
    const auto [base, after] = Str::Cut(name, '*');
    std::string_view section = after.value_or("");
    if (section.empty()) parameters.emplace(name, value);
    if (section.ends_with('*')) section.remove_suffix(1);
    const auto number = Str::ToNumber(section);
    if (number && std::to_string(*number) == section) sections[base].emplace(*number, value);
  }
  for (const auto& [base, pieces] : sections) {
    std::string joined;
    for (uint64_t number = 0; pieces.contains(number); ++number) joined += pieces.at(number);
    if (!joined.empty()) parameters[std::string(base)] = joined;
  }
  return parameters;
}

}  // namespace

std::optional<ContentDisposition> ContentDisposition::Parse(std::string_view value) {
  HttpHeaderTokenizer tokens(value);
  const std::string_view type = tokens.ReadRun(kTokenMarks);
  if (type.empty() || type.ends_with('*')) return std::nullopt;
  Parameters written;
  while (!tokens.IsAtEnd()) {
    if (!ReadParameter(tokens, written)) return std::nullopt;
  }
  return ContentDisposition{std::string(type), JoinSections(written)};
}
