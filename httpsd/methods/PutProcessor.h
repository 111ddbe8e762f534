#pragma once

#include "httpsd/methods/RequestProcessor.h"

// PUT: begins an upload when the head has come, and writes the body as it arrives.
class PutProcessor final : public RequestProcessor {
 public:
  explicit PutProcessor(IRequestProcessorSink& sink) : RequestProcessor(sink) {}

 private:
  void ProcessData(HttpData& data) override;
  bool Open();  // false after a refusal was sent
  void RefuseHeader(const IReportMessageParams& message, std::string_view title, AfterError after);
  void Fail(uint32_t messageForLog, const Status& status);

  uint64_t offset_ = 0;
};
