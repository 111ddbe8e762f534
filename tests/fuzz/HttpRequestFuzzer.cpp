/*
 * Reads the input as a stream of HTTP requests and runs the parsers for paths, headers, dates,
 * ranges and property queries over each one. Two things are checked beyond not crashing: that
 * encoding a path can be undone, and that the reading doesn't depend on piece size.
 */
#include <cstdlib>

#include "httpsd/engine/RequestLine.h"
#include "httpsd/methods/ContentRange.h"
#include "httpsd/methods/PropFindRequest.h"
#include "httpsd/text/HttpDate.h"
#include "httpsd/text/UrlText.h"
#include "tests/support/RequestReader.h"

namespace {

// Takes apart whatever a request may bring.
class CuriousReader final : public RequestReader {
  void OnRequest(const std::string& line, const HttpHeaders& headers,
                 const std::string& body) override {
    // Takes what Parse reports, apart from this reader, whose own outcome is compared at the end.
    RequestReader refusals;
    const std::string path = RequestLine::Parse(line, refusals).value_or(RequestLine()).target.path;
    if (PercentDecode(PercentEncode(path)) != path) abort();

    headers.TraceReceived();
    headers.GetRanges();
    headers.GetCookies();
    headers.GetHeaderParameter("Content-Type", "boundary");
    headers.GetContentDispositionParameter("filename");
    if (const std::string* range = headers.Find("Content-Range")) ContentRange::Parse(*range);
    if (const std::string* date = headers.Find("Date")) ParseHttpDate(*date);

    XmlDocument document;
    if (!document.Load(body)) return;
    MultiStatus answer;
    if (auto request = PropFindRequest::Parse(document.GetRootElement())) {
      request->AddResponse(answer, path, SSH2::SftpAttrib(6));
    }
  }
};

}  // namespace

// Where the network cuts the bytes must make no difference to where requests begin.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  // The pieces are 1 to 11 bytes: an input of 25 bytes gives 1 + 25 % 11 = 4.
  if (CuriousReader().Read(input) != RequestReader().Read(input, 1 + size % 11)) abort();
  return 0;
}
