#pragma once

#include "httpsd/methods/RequestProcessor.h"
#include "server/vfs/MountTable.h"

// What COPY and MOVE share: their headers, the checks of both paths, and their answers. The source
// is the path of the request.
class CopyMoveProcessor : public RequestProcessor {
 protected:
  struct Words {
    const char *method, *verb, *participle;
  };
  CopyMoveProcessor(IRequestProcessorSink& sink, Words words)
      : RequestProcessor(sink), words_(words) {}

  // False was answered, by these and by all that fail or refuse.
  bool ReadHeaders();
  bool CheckPaths();
  bool MayReplace(bool isDirectory);
  // By where links and mounts lead; a path that can't be followed lies nowhere.
  bool LiesWithin(const std::string& path, const std::string& directory);

  virtual void RefuseExistingDestination();
  void RefuseOverwrite();
  void Refuse(const IReportMessageParams& cause);  // as unsupported
  void LogFailure(const IReportMessageParams& cause, std::string_view from, std::string_view to);
  // A name that is missing is the destination's folder.
  void Fail(const IReportMessageParams& cause, std::string_view title);
  void Conclude(const Status& status, std::string_view failureTitle);
  virtual HttpStatus GetSuccessStatus() const;
  std::string GetFailureTitle() const;

  Words words_;
  std::string destination_;
  bool overwrite_ = true;
  bool mayReplaceTree_ = false;  // also one that isn't empty
  bool sourceIsDirectory_ = false;
  bool destinationExists_ = false;

 private:
  std::optional<MountTable> mounts_;  // read when it is first needed
};
