#pragma once

#include "httpsd/engine/HttpProcessor.h"

// For an address of the CalDAV kind, which no configuration gives yet: one fixed discovery document
// and one fixed page. Other paths get no answer.
class HttpCalDavProcessor final : public HttpProcessor {
 public:
  using HttpProcessor::HttpProcessor;

 private:
  bool OnRequest(const RequestLine& request, HttpData& data) override;
  bool AnswersTimeout(bool) const override { return false; }
  void SendLastResponse(HttpPacket packet, std::string_view type, std::string body);
};
