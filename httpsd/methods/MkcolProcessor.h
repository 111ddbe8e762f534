#pragma once

#include "httpsd/methods/RequestProcessor.h"

// MKCOL: creates one directory, whose parent must exist.
class MkcolProcessor final : public RequestProcessor {
 public:
  // The browser client's request has a body: the form that asks for the directory.
  enum class Body { Refused, Ignored };
  explicit MkcolProcessor(IRequestProcessorSink& sink, Body body = Body::Refused)
      : RequestProcessor(sink), body_(body) {}

 private:
  void ProcessData(HttpData& data) override;

  const Body body_;
};
