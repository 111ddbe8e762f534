#pragma once

#include "httpsd/methods/CopyMoveProcessor.h"

// COPY: copies a file, or a directory with all files and directories in it. With "Depth: 0", the
// new directory is empty. If members can't be copied, they are logged, and the client gets
// the first failure. The others are copied, unless the copy would replace a directory: that one
// then stays.
class CopyProcessor final : public CopyMoveProcessor {
 public:
  explicit CopyProcessor(IRequestProcessorSink& sink);

 private:
  void ProcessData(HttpData& data) override;
  void CopyFile();
  void CopyDirectory();
  void ConcludeCopy(const Status& status);
};
