#include <cstdlib>

#include "httpsd/forms/MultipartFormDataProcessor.h"
#include "tests/support/RequestReader.h"

using Kind = MultipartFormDataProcessor::Step::Kind;

// What the parser finds in a body that arrives in reads of `piece` bytes, and whether it was whole.
static std::pair<std::string, bool> Parse(std::string_view body, size_t piece) {
  RequestReader sink;
  HttpHeaders headers(sink, HttpHeaders::Kind::Request);
  headers.Read("Host: h\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n");
  HttpData data(sink, headers);
  data.PrepareBody();

  MultipartFormDataProcessor parser(sink, "edge");
  std::string found;
  for (;;) {
    const auto [kind, length] = parser.Next(data);
    if (kind == Kind::BodyEnds) return {found, true};
    if (kind == Kind::PartBegins) {
      found += "<" + parser.GetPartName() + "," +
               parser.GetPartHeaders().GetContentDispositionParameter("filename").value_or("") +
               ">";
    } else if (kind == Kind::Content) {
      found += data.Peek().substr(0, length);
      data.Skip(length);
    } else if (kind == Kind::PartEnds) {
      found += "</>";
    } else if (!body.empty()) {
      const auto buffer = data.GetReadBuffer();
      const size_t count =
          body.copy(static_cast<char*>(buffer->GetData()), std::min(piece, buffer->GetCapacity()));
      body.remove_prefix(count);
      data.AddRead(count);
    } else {
      if (sink.Read("").empty()) abort();  // the client would wait for an answer for ever
      return {found, false};
    }
  }
}

// Where the network cuts the bytes must make no difference.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view body(reinterpret_cast<const char*>(data), size);
  if (Parse(body, size) != Parse(body, 1 + size % 11)) abort();
  return 0;
}
