#pragma once

#include "httpsd/message/HttpData.h"

// Reads a multipart/form-data body (RFC 7578) as it arrives. Content is never copied: the caller is
// told how many of the body's next bytes are content, and takes them from there.
class MultipartFormDataProcessor {
 public:
  MultipartFormDataProcessor(IReportingSink& sink, std::string_view boundary);

  struct Step {
    enum class Kind {
      Wait,  // more of the body must come first, or a malformed body has been refused
      PartBegins,
      Content,
      PartEnds,
      BodyEnds,
    };
    Kind kind;
    size_t length = 0;  // of content
  };
  Step Next(HttpData& data);

  // Valid from PartBegins to PartEnds.
  const std::string& GetPartName() const { return partName_; }
  const HttpHeaders& GetPartHeaders() const { return headers_; }

 private:
  enum class State { Start, Preamble, DelimiterTail, Headers, Content, Epilogue, Malformed };
  using Outcome = std::optional<Step>;  // nothing: Next continues in the new state

  Outcome ReadStart(HttpData& data);
  Outcome ReadToDelimiter(HttpData& data);
  Outcome ReadDelimiterTail(HttpData& data);
  Outcome ReadHeaders(HttpData& data);
  size_t FindDelimiter(std::string_view bytes) const;
  Step WaitForMore(const HttpData& data);
  Step ReportMalformed(uint32_t cause);

  IReportingSink& sink_;
  const std::string delimiter_;  // with the line end before it, which isn't part of the content
  State state_ = State::Start;
  HttpHeaders headers_;
  std::string partName_;
};
