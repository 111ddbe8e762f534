#pragma once

#include "httpsd/methods/CopyMoveProcessor.h"

// COPY: copies a file, or a directory with all that it holds, which replaces the destination. If
// members can't be copied, they are logged, the others are copied, and the client gets the first
// failure.
class CopyProcessor final : public CopyMoveProcessor {
 public:
  explicit CopyProcessor(IRequestProcessorSink& sink);

 private:
  void ProcessData(HttpData& data) override;
  void CopyFile();
  void CopyDirectory();
  void Finish(const Status& status);
};
