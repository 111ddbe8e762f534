#pragma once

#include "httpsd/methods/RequestProcessor.h"

// DELETE: deletes a file, or a directory with all that it holds. It stops at the first failure.
class DeleteProcessor final : public RequestProcessor {
 public:
  explicit DeleteProcessor(IRequestProcessorSink& sink) : RequestProcessor(sink) {}

 private:
  void ProcessData(HttpData& data) override;
  void Fail(const IReportMessageParams& messageForLog, const IReportMessageParams& cause,
            std::string_view title);
};
