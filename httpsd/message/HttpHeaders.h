#pragma once

#include <map>
#include <vector>

#include "httpsd/message/IReportingSink.h"

// How much a client may send before it has logged in.
inline constexpr size_t kLargestHead = 64 * 1024;    // a request line; a block of headers
inline constexpr size_t kLargestText = 1024 * 1024;  // XML, a form, a part's headers or text

// A proxy before this server may end a line at such a character, or pass over it. It would then see
// another length of the body, and a request where this server sees none.
bool HasStrayControl(std::string_view line);

// One element of "Range": first to last, or the last `first` bytes.
struct HttpByteRange {
  uint64_t first, last;
  bool suffix;
};

// One block of header fields. Names match in any case; values are the bytes that came, those of
// repeated and folded lines joined.
class HttpHeaders {
 public:
  enum class Kind { Request, Trailer, Part };  // Part: of a multipart body

  HttpHeaders(IReportingSink& owner, Kind kind) : owner_(owner), kind_(kind) {}

  // Takes the whole lines at the start of `input`, up to the end of the block, and answers how many
  // bytes they were. A block that is malformed or too large is answered with an error that closes
  // the connection, and never completes. A request without "Host", or one that accepts no plain
  // content, is answered too, but is complete.
  size_t Read(std::string_view input);
  bool IsComplete() const { return state_ == State::Complete; }
  bool IsMalformed() const { return state_ == State::Malformed; }
  void Clear();  // wipes the values: one may be a password
  void TraceReceived() const;

  const std::string* Find(std::string_view name) const;           // null when it is absent
  bool Has(std::string_view name, std::string_view value) const;  // exactly this value

  // ---- Who sends the request. ----
  // A client that calls itself a browser. For a folder, and for what can't be opened, it gets the
  // browser client's page, whose scripts ask for the listing with "?data". Other clients get a
  // plain listing at once.
  bool IsBrowser() const;
  // Any other client, and some file managers and calendars that call themselves browsers. They are
  // asked for the password by "Basic", browsers by the page.
  bool AsksAsProgram(std::string_view query) const;
  // A page of another site has the browser send the request. It may lead here, but not send forms.
  bool IsFromOtherSite() const;
  bool IsSecure() const;  // by TLS to this server, or to a proxy before it

  // ---- What it says. ----
  // None for a field that can't be read, or counts other things than bytes: that has no effect.
  std::vector<HttpByteRange> GetRanges() const;
  std::map<std::string, std::string> GetCookies() const;
  // The name under which the client keeps the token of its web log-in.
  std::string GetTokenCookieName() const;
  // Such as the boundary of "Content-Type", without quotes.
  std::optional<std::string> GetHeaderParameter(std::string_view field,
                                                std::string_view parameter) const;
  // Its extended form, «filename*», comes first. In UTF-8 where the client names a character set.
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
