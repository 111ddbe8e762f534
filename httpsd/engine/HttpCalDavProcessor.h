#pragma once

#include "httpsd/engine/HttpProcessor.h"

// Serves a listen address of the kind CalDav: a fixed page, and the properties of a fixed calendar
// with the arbitrary name "/qorn/". GET and PROPFIND for other paths get no answer. No program uses
// this yet, as no setting asks for such an address.
class HttpCalDavProcessor final : public HttpProcessor {
 public:
  using HttpProcessor::HttpProcessor;

 private:
  bool OnRequest(const RequestLine& request, HttpData& data) override;
  bool AnswersTimeout(bool) const override { return false; }
  void SendLastResponse(HttpPacket packet, std::string_view type, std::string body);
};
