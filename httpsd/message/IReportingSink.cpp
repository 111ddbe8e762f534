/*
 * Converts the inserts of messages to text, and passes errors and traced headers on to the virtual
 * methods that log and answer. Credentials are masked here, before a header's value becomes part
 * of a message.
 */
#include "httpsd/message/IReportingSink.h"

#include <algorithm>
#include <cstdio>

#include "httpsd/message/ErrorResponse.h"
#include "httpsd/message/HttpMessages.h"

// The length is fixed, so the log doesn't show how long the hidden value is.
static constexpr char kMask[] = "XXXXXXXX";

void AddHttpInsert(VReportMessageParams& message, std::string_view bytes) {
  message.AddInsert(Str::ToText(bytes));
}

void AddHttpInsert(VReportMessageParams& message, std::wstring_view text) {
  message.AddInsert(std::wstring(text));
}

void AddHttpInsert(VReportMessageParams& message, const IReportMessageParams& other) {
  message.AddInsert(other.GetSingleLineTextTrimmed());
}

std::string IReportingSink::GetSessionText() const {
  // Session 42 becomes «00042». A 32-bit number has at most ten digits, so it fits with its final
  // null.
  char text[16];
  snprintf(text, sizeof text, "%05u", GetSessionId());
  return text;
}

void IReportingSink::SendError(const IReportMessageParams& message, std::string_view title,
                               AfterError after) {
  SendErrorResponse(ErrorResponse(message, title, after));
}

void IReportingSink::LogAndSendError(const IReportMessageParams& message, std::string_view title,
                                     AfterError after) {
  // Logged first, so the error is recorded even if the answer is already complete and
  // SendErrorResponse does nothing.
  Log(topic::kHttps, msg::HttpError, message);
  SendError(message, title, after);
}

// Keeps the text up to the first blank. A value without a blank is masked entirely, as it may be
// the secret itself.
std::string MaskCredentials(std::string_view value) {
  const size_t blank = value.find(' ');
  return std::string(blank == value.npos ? "" : value.substr(0, blank + 1)) + kMask;
}

// Doesn't check the debug level; that is what TracesHeaders is for.
void IReportingSink::TraceHeader(const char* direction, std::string_view name,
                                 std::string_view value) {
  const auto is = [name](const char* other) { return Str::EqualsNoCase(Str::Trim(name), other); };
  std::string shown(value);
  if (is("Authorization") || is("WWW-Authenticate")) shown = MaskCredentials(value);
  // A cookie has no scheme: cut at its first blank, «id=abc; x=1» would still show «id=abc;».
  if (is("Cookie") || is("Set-Cookie")) shown = kMask;
  Log(topic::kDebug, msg::HttpDebug, MakeMessage(msg::HttpHeaderTrace, direction, name, shown));
}
