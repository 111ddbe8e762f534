#include "httpsd/message/HttpHeaders.h"

#include <algorithm>
#include <charconv>
#include <cstring>

#include "Library/VUtils/text/Tokenize.h"
#include "httpsd/message/ContentDisposition.h"
#include "httpsd/message/HttpMessages.h"

// ---- Reading a block. ----

bool HasStrayControl(std::string_view line) {
  return std::ranges::any_of(line,
                             [](char ch) { return ch == '\0' || (ch >= '\n' && ch <= '\r'); });
}

size_t HttpHeaders::Read(std::string_view input) {
  const size_t largest = kind_ == Kind::Part ? kLargestText : kLargestHead;
  size_t taken = 0;
  while (state_ == State::Reading) {
    const std::string_view rest = input.substr(taken);
    const size_t length = rest.find("\r\n");
    if (size_ + std::min(length, rest.size()) > largest) {
      Refuse(
          MakeMessage(kind_ == Kind::Part ? msg::RequestBodyTooLarge : msg::RequestHeadTooLarge));
    }
    if (length == rest.npos || IsMalformed()) break;
    taken += length + 2;
    size_ += length + 2;
    ParseLine(rest.substr(0, length));
  }
  return taken;
}

void HttpHeaders::Refuse(const IReportMessageParams& message) {
  state_ = State::Malformed;
  owner_.LogAndSendError(message, kMalformedTitle, AfterError::Close);
}

// A malformed line may hold credentials, which must not be logged.
static std::string_view WithoutCredentials(std::string_view line) {
  for (const std::string_view name : {"Authorization", "Cookie"}) {
    if (Str::StartsWithNoCase(line, name)) return line.substr(0, name.size());
  }
  return line;
}

void HttpHeaders::ParseLine(std::string_view line) {
  if (line.empty()) {
    state_ = State::Complete;
    if (kind_ == Kind::Request) Validate();
    return;
  }
  const bool mustBeUnambiguous = kind_ != Kind::Part;
  if (mustBeUnambiguous && HasStrayControl(line))
    return Refuse(MakeMessage(msg::HeaderLineAmbiguous));
  if (Str::kWhiteSpace.find(line.front()) != std::string_view::npos) {
    if (!lastValue_) lastValue_ = &fields_[""];  // there is no line that this one continues
    lastValue_->append(" ").append(Str::Trim(line));
    return;
  }

  const auto [name, value] = Str::Cut(line, ':');
  if (!value) return Refuse(MakeMessage(msg::HeaderColonMissing, WithoutCredentials(line)));
  // Some proxies and servers take «Content-Length : 5» for a length, others don't.
  if (mustBeUnambiguous && Str::Trim(name) != name)
    return Refuse(MakeMessage(msg::HeaderLineAmbiguous));
  const auto [field, isNew] = fields_.try_emplace(std::string(name));
  // If a request names two hosts, a proxy might go by another one than this server.
  if (!isNew && kind_ == Kind::Request && Str::EqualsNoCase(name, "Host")) {
    return Refuse(MakeMessage(msg::HostHeaderRepeated));
  }
  const char* const separator = Str::EqualsNoCase(name, "Cookie") ? "; " : ", ";
  lastValue_ = &field->second;
  lastValue_->append(isNew ? "" : separator).append(Str::Trim(*value));
}

static bool HasWeight(std::string_view parameters) {
  const size_t at = parameters.find("q=");
  if (at == parameters.npos) return true;  // the weight is then 1
  const std::string_view number = Str::Trim(parameters.substr(at + 2, sizeof "0.001" - 1));
  double weight = 0;
  std::from_chars(number.data(), number.data() + number.size(), weight);
  return weight > 0;
}

static bool AcceptsUncompressed(std::string_view codings) {
  bool acceptsAny = true;
  for (const std::string_view element : Str::Split(codings, ',')) {
    const auto [name, parameters] = Str::Cut(element, ';');
    if (Str::EqualsNoCase(Str::Trim(name), "identity")) return HasWeight(parameters.value_or(""));
    if (Str::Trim(name) == "*") acceptsAny = HasWeight(parameters.value_or(""));
  }
  return acceptsAny;
}

void HttpHeaders::Validate() {
  if (!Find("Host")) {
    return owner_.LogAndSendError(MakeMessage(msg::HostHeaderMissing), "Host Header Required",
                                  AfterError::Close);
  }
  const std::string* const codings = Find("Accept-Encoding");
  if (codings && !AcceptsUncompressed(*codings)) {
    owner_.LogAndSendError(MakeMessage(msg::NoAcceptableCoding, *codings),
                           "No Acceptable Content Codings");
  }
}

void HttpHeaders::Clear() {
  state_ = State::Reading;
  size_ = 0;
  for (auto& [name, value] : fields_) explicit_bzero(value.data(), value.size());
  fields_.clear();
  lastValue_ = nullptr;
}

bool HttpHeaders::Has(std::string_view name, std::string_view value) const {
  const std::string* const found = Find(name);
  return found && *found == value;
}

void HttpHeaders::TraceReceived() const {
  if (!owner_.TracesHeaders()) return;
  for (const auto& [name, value] : fields_) owner_.TraceHeader("RECV", name, value);
  if (const std::string* types = Find("Accept")) {
    owner_.Log(topic::kDebug, msg::AcceptIgnored, *types);
  }
}

// ---- Fields. ----

const std::string* HttpHeaders::Find(std::string_view name) const {
  const auto field = fields_.find(name);
  return field == fields_.end() ? nullptr : &field->second;
}

bool HttpHeaders::IsBrowser() const {
  // The monitoring agent LogicMonitor gets what browsers get.
  static constexpr const char* kBrowsers[] = {"Mozilla/", "Opera/", "LogicMonitor"};
  const std::string* const agent = Find("User-Agent");
  return agent && std::ranges::any_of(kBrowsers, [agent](const char* word) {
           return agent->find(word) != agent->npos;
         });
}

bool HttpHeaders::GetsBasicChallenge(std::string_view query) const {
  if (!IsBrowser()) return true;
  if (query == "data") return false;  // only the browser client asks for it
  // Thunderbird sends these two values when it asks for calendars, and pages hardly ever do.
  if (Find("Sec-Fetch-Mode")) {
    return Has("Sec-Fetch-Mode", "no-cors") && Has("Sec-Fetch-Dest", "empty");
  }
  // Without TLS, browsers send one of these instead.
  return !Find("Upgrade-Insecure-Requests") && !Find("Origin");
}

// "same-site" means another host or port of the same domain. Comparing "Host" with "Origin"
// wouldn't do: a proxy may have changed "Host".
bool HttpHeaders::IsFromOtherSite() const {
  return Has("Sec-Fetch-Site", "same-site") || Has("Sec-Fetch-Site", "cross-site");
}

bool HttpHeaders::IsSecure() const {
  const std::string* const protocol = Find("X-Forwarded-Proto");
  return owner_.IsSecure() || (protocol && Str::StartsWithNoCase(*protocol, "https"));
}

static std::optional<HttpByteRange> ParseRange(std::string_view from, std::string_view to) {
  const auto first = Str::ToNumber(from);
  const auto last = to.empty() && first ? UINT64_MAX : Str::ToNumber(to);
  if (!last) return std::nullopt;
  if (from.empty()) return HttpByteRange{*last, 0, true};
  if (!first || *last < *first) return std::nullopt;
  return HttpByteRange{*first, *last, false};
}

std::vector<HttpByteRange> HttpHeaders::GetRanges() const {
  constexpr std::string_view kUnit = "bytes=";
  const std::string* const value = Find("Range");
  if (!value || !Str::StartsWithNoCase(*value, kUnit)) return {};

  std::vector<HttpByteRange> ranges;
  for (const auto element : Str::Split(std::string_view(*value).substr(kUnit.size()), ',')) {
    const auto [from, to] = Str::Cut(Str::Trim(element), '-');
    const auto range = to ? ParseRange(from, *to) : std::nullopt;
    if (!range) return {};
    ranges.push_back(*range);
  }
  return ranges;
}

std::map<std::string, std::string> HttpHeaders::GetCookies() const {
  std::map<std::string, std::string> cookies;
  const std::string* const field = Find("Cookie");
  if (!field) return cookies;
  for (const std::string_view element : Str::Split(*field, ';')) {
    const auto [name, value] = Str::Cut(Str::Trim(element), '=');
    if (value) {
      cookies[std::string(name)] = *value;
    } else {
      owner_.Log(topic::kDebug, msg::CookieMalformed, MaskCredentials({}));  // it may be a token
    }
  }
  return cookies;
}

// Browsers accept a cookie with the prefix "__Host-" only from this host itself, and only over TLS.
// Without the prefix, a neighbouring host below the same domain could set the cookie, too, and so
// put the user into somebody else's log-in. Other clients know the token by its plain name.
std::string HttpHeaders::GetTokenCookieName() const {
  static const std::string kPlain = "marvoss-auth-token", kOfHost = "__Host-" + kPlain;
  const bool isOfHost = (IsBrowser() && IsSecure()) || GetCookies().contains(kOfHost);
  return isOfHost ? kOfHost : kPlain;
}

std::optional<std::string> HttpHeaders::GetHeaderParameter(std::string_view field,
                                                           std::string_view parameter) const {
  const std::string* const list = Find(field);
  std::vector<std::string> elements;
  if (!list || !VTokenizeStdString(*list, elements, {";"}, {"\"\""}, false, true)) {
    return std::nullopt;
  }
  for (const std::string& element : elements) {
    const auto [name, value] = Str::Cut(element, '=');
    if (Str::EqualsNoCase(value ? Str::Trim(name) : name, parameter)) {
      return std::string(value.value_or(""));
    }
  }
  return std::nullopt;
}

std::optional<std::string> HttpHeaders::GetContentDispositionParameter(
    const std::string& name) const {
  const std::string* const value = Find("Content-Disposition");
  const auto disposition = value ? ContentDisposition::Parse(*value) : std::nullopt;
  if (!disposition) return std::nullopt;
  for (const std::string& form : {name + "*", name}) {
    const auto found = disposition->parameters.find(form);
    if (found != disposition->parameters.end()) return found->second;
  }
  return std::nullopt;
}
