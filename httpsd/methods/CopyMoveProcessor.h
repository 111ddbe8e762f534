#pragma once

#include "httpsd/methods/RequestProcessor.h"

// What COPY and MOVE share: their headers, the checks of both paths, and their answers. The source
// is the path of the request.
class CopyMoveProcessor : public RequestProcessor {
 protected:
  struct Words {
    const char *method, *verb, *participle;
  };
  CopyMoveProcessor(IRequestProcessorSink& sink, Words words)
      : RequestProcessor(sink), words_(words) {}

  // If these return false, the client has got an error.
  bool ReadHeaders();
  bool CheckPaths();

  bool MayReplace(bool destinationIsDirectory);

  virtual void RefuseExistingDestination();  // if the client wants nothing replaced
  void RefuseOverwrite();                    // if the server doesn't replace this destination
  void Refuse(const IReportMessageParams& cause);
  void LogFailure(const IReportMessageParams& cause, std::string_view from, std::string_view to);
  // CheckPaths has found the source, so ENOENT means that the folder of the destination is missing.
  // The client is told so.
  void Fail(const IReportMessageParams& cause, std::string_view title);
  void Conclude(const Status& status, std::string_view failureTitle);
  virtual HttpStatus GetSuccessStatus() const;
  std::string GetFailureTitle() const;

  Words words_;
  std::string destination_;
  bool overwrite_ = true;
  bool mayReplaceTree_ = false;  // whether a directory that isn't empty may be replaced
  bool sourceIsDirectory_ = false;
  bool destinationExists_ = false;
};
