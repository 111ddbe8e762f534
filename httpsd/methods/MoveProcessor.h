#pragma once

#include "httpsd/methods/CopyMoveProcessor.h"

// MOVE: one rename.
class MoveProcessor final : public CopyMoveProcessor {
 public:
  explicit MoveProcessor(IRequestProcessorSink& sink);

  // For the browser client, whose form names the destination. Replaces nothing, and answers 200.
  void SetRename(const std::string& destination);

 private:
  void ProcessData(HttpData& data) override;
  void RefuseExistingDestination() override;
  HttpStatus GetSuccessStatus() const override;

  bool isRename_ = false;
};
