#pragma once

#include "httpsd/engine/HttpProcessor.h"

// Serves a listen address without TLS that only redirects: the answer sends the client to the same
// path on the HTTPS address.
class HttpRedirectProcessor final : public HttpProcessor {
 public:
  HttpRedirectProcessor(IHttpProcessorSink& session, ISocket* socket, const VUnicodeString& host,
                        uint16_t port)
      : HttpProcessor(session, socket), host_(Str::ToUtf8(host)), port_(std::to_string(port)) {}

 private:
  bool OnRequest(const RequestLine& request, HttpData& data) override;
  bool AnswersTimeout(bool) const override { return true; }

  const std::string host_, port_;
};
