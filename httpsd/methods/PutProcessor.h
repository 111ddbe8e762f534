#pragma once

#include <optional>

#include "httpsd/methods/EarlierTry.h"

// PUT: creates or opens the file when the head has come, and writes the body as it arrives.
class PutProcessor final : public RequestProcessor {
 public:
  explicit PutProcessor(IRequestProcessorSink& sink) : RequestProcessor(sink) {}

 private:
  void ProcessData(HttpData& data) override;
  bool Open();  // false was answered
  IFileHandle& GetFile() const { return static_cast<IFileHandle&>(*handle_); }
  std::string FindEntityTag();
  void RefuseHeader(const IReportMessageParams& message, std::string_view title, AfterError after);
  void Fail(uint32_t messageForLog, const Status& status);

  uint64_t offset_ = 0;
  bool isNew_ = false;  // there was no such file
  // The client has perhaps sent the file again since. Nothing before the first look.
  std::optional<bool> mayBeStale_;
  EarlierTry earlier_{sink_};
};
