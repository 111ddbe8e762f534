#pragma once

#include <map>
#include <vector>

#include "httpsd/message/IReportingSink.h"

// Limits for what is kept in memory, since clients send it before they have logged in.
inline constexpr size_t kLargestHead = 64 * 1024;    // a request line; a block of headers
inline constexpr size_t kLargestText = 1024 * 1024;  // XML, a form, a multipart's headers or text

// Whether the line holds a NUL, or a line break that isn't CR LF. A proxy before this server may
// end the line at this character, or ignore it. The proxy could then find another end of the body
// than this server, and so let through a request that is hidden in the body.
bool HasStrayControl(std::string_view line);

// One element of "Range": from `first` to `last`, or with `suffix` the last `first` bytes.
struct HttpByteRange {
  uint64_t first, last;
  bool suffix;
};

// One block of header fields. The case of names doesn't matter. Values are the bytes that came;
// those of repeated and folded lines are joined.
class HttpHeaders {
 public:
  enum class Kind { Request, Trailer, Part };  // Part: of a multipart body

  HttpHeaders(IReportingSink& owner, Kind kind) : owner_(owner), kind_(kind) {}

  // Reads the complete lines at the start of `input`, up to the end of the block, and returns how
  // many bytes they have. If the block is malformed or too large, the client gets an error that
  // closes the connection, and IsComplete stays false. A request without "Host", or one that
  // accepts only compressed content, gets an error, too, but is complete.
  size_t Read(std::string_view input);
  bool IsComplete() const { return state_ == State::Complete; }
  bool IsMalformed() const { return state_ == State::Malformed; }
  void Clear();  // wipes the values: one may be a password
  void TraceReceived() const;

  const std::string* Find(std::string_view name) const;           // null when it is absent
  bool Has(std::string_view name, std::string_view value) const;  // exactly this value

  // ---- Who sends the request. ----
  // Whether the client calls itself a browser. For a folder, and for a file that can't be opened, a
  // browser gets the browser client's page, whose scripts ask for the listing with "?data". Other
  // clients get a plain listing at once.
  bool IsBrowser() const;
  // Whether the client is asked for the password by "Basic", and not by the page. That is so for
  // clients that aren't browsers, among them some file managers and calendars that call themselves
  // browsers.
  bool GetsBasicChallenge(std::string_view query) const;
  // Whether a page of another site made the browser send the request. Such a page may link to this
  // server, but not send forms to it.
  bool IsFromOtherSite() const;
  bool IsSecure() const;  // by TLS to this server, or to a proxy before it

  // ---- What the headers say. ----
  // Empty if there is no "Range". One that can't be read, or doesn't count bytes, is ignored.
  std::vector<HttpByteRange> GetRanges() const;
  std::map<std::string, std::string> GetCookies() const;
  // The name under which the client keeps the token of its web log-in.
  std::string GetTokenCookieName() const;
  // Returns a parameter of a header, such as the boundary of "Content-Type", without quotes.
  std::optional<std::string> GetHeaderParameter(std::string_view field,
                                                std::string_view parameter) const;
  // Prefers the extended form, «filename*», which is converted to UTF-8.
  std::optional<std::string> GetContentDispositionParameter(const std::string& name) const;

 private:
  enum class State { Reading, Complete, Malformed };

  void ParseLine(std::string_view line);
  void Validate();
  void Refuse(const IReportMessageParams& message);

  IReportingSink& owner_;
  const Kind kind_;
  State state_ = State::Reading;
  size_t size_ = 0;
  std::map<std::string, std::string, Str::less_NoCase> fields_;
  std::string* lastValue_ = nullptr;  // which a folded line continues
};
