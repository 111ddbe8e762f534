#include "httpsd/engine/RequestLine.h"

#include "httpsd/message/HttpHeaders.h"
#include "httpsd/message/HttpMessages.h"

static std::string_view TakeWord(std::string_view& line) {
  constexpr std::string_view kBlanks = " \t";
  line.remove_prefix(std::min(line.find_first_not_of(kBlanks), line.size()));
  const std::string_view word = line.substr(0, line.find_first_of(kBlanks));
  line.remove_prefix(word.size());
  return word;
}

static std::optional<uint64_t> ReadVersionNumber(std::string_view text) {
  const std::optional<uint64_t> number = Str::ToNumber(text);
  return number && *number <= UINT16_MAX ? number : std::nullopt;
}

static bool CheckVersion(std::string_view version, IReportingSink& sink) {
  constexpr std::string_view kPrefix = "HTTP/";
  const std::string_view numbers =
      version.starts_with(kPrefix) ? version.substr(kPrefix.size()) : "";
  const auto [before, after] = Str::Cut(numbers, '.');
  const auto major = ReadVersionNumber(before), minor = ReadVersionNumber(after.value_or(""));
  if (major && minor && *major != 1) {
    sink.LogAndSendError(MakeMessage(msg::HttpVersionUnsupported, numbers),
                         "HTTP Version Not Supported", AfterError::Close);
    return false;
  }
  if (major && minor && *minor != 0) return true;
  sink.LogAndSendError(MakeMessage(msg::HttpVersionRequired), kMalformedTitle, AfterError::Close);
  return false;
}

// If a client doesn't encode the "#" in a file's name, the path ends before it. A method that
// changes something could then change another file, which has the shorter name.
static bool OnlyReads(std::string_view method) {
  return method == "GET" || method == "HEAD" || method == "OPTIONS" || method == "PROPFIND";
}

std::optional<RequestLine> RequestLine::Parse(std::string_view line, IReportingSink& sink) {
  const bool isOneLine = !HasStrayControl(line);
  const std::string_view method = TakeWord(line);
  const std::string_view target = TakeWord(line);
  const std::string_view version = TakeWord(line);
  if (!isOneLine || version.empty() || !TakeWord(line).empty()) {
    sink.LogAndSendError(MakeMessage(msg::RequestLineMalformed), kMalformedTitle,
                         AfterError::Close);
    return {};
  }
  if (!CheckVersion(version, sink)) return {};
  auto parts = SplitRequestTarget(target);
  if (!parts || (parts->endsAtHash && !OnlyReads(method))) {
    sink.LogAndSendError(MakeMessage(msg::AddressNotEncoded), kMalformedTitle, AfterError::Close);
    return {};
  }
  return RequestLine{std::string(method), std::move(*parts)};
}
