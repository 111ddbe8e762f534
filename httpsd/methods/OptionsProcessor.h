#pragma once

#include "httpsd/methods/RequestProcessor.h"

// OPTIONS: tells the methods that the user may apply to a path. "*" and "/" ask about the server,
// which needs no log-in.
class OptionsProcessor final : public RequestProcessor {
 public:
  explicit OptionsProcessor(IRequestProcessorSink& sink) : RequestProcessor(sink) {}

 private:
  bool IsPathValid(std::string_view path) const override;
  bool NeedsAuthorization(const std::string& path) override;
  void ProcessData(HttpData& data) override;
};
