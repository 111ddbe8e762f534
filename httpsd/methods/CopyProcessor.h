#pragma once

#include "httpsd/methods/CopyMoveProcessor.h"

// COPY: a file, or a directory in place of whatever tree had the name. What can't be copied of a
// tree is logged, the rest is copied, and the first failure is the answer.
class CopyProcessor final : public CopyMoveProcessor {
 public:
  explicit CopyProcessor(IRequestProcessorSink& sink);

 private:
  void ProcessData(HttpData& data) override;
  void CopyFile();
  void CopyDirectory();
};
