#pragma once

#include "httpsd/methods/CopyMoveProcessor.h"

// COPY: of a file, or of a directory, which replaces the tree at the destination. Members that
// can't be copied are logged, the others are copied, and the first failure is the answer.
class CopyProcessor final : public CopyMoveProcessor {
 public:
  explicit CopyProcessor(IRequestProcessorSink& sink);

 private:
  void ProcessData(HttpData& data) override;
  void CopyFile();
  void CopyDirectory();
  void Finish(const Status& status);
};
