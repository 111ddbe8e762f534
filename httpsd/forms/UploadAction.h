#pragma once

#include "httpsd/forms/MultipartFormDataProcessor.h"
#include "httpsd/forms/PostAction.h"
#include "httpsd/methods/ContentRange.h"

// Stores one file: the content of the part "upload", in the folder that an earlier part
// "targetdirectory" names, else in "/". Missing folders are created. A part "request" may say
// "upload", and nothing else. With "Content-Range", the request carries one piece of the file.
class UploadAction final : public PostAction {
 public:
  UploadAction(IRequestProcessorSink& sink, std::string_view boundary)
      : PostAction(sink, "upload"), parser_(sink, boundary) {}

 private:
  enum class Part { Request, TargetDirectory, Upload };

  void ProcessData(HttpData& data) override;
  void BeginPart();
  void ReadText(HttpData& data, size_t length);
  void EndPart();

  void BeginFile();
  std::optional<std::string> GetFileName();
  Status OpenFile();
  Status MakeTargetDirectory();
  void WriteToFile(HttpData& data, size_t length);
  void Complete();
  void Fail(uint32_t logMessage, const IReportMessageParams& cause, std::string_view title);

  MultipartFormDataProcessor parser_;
  Part part_ = Part::Request;
  std::string text_, targetDirectory_;
  std::string fileName_, filePath_;
  ContentRange range_;
  uint64_t firstOffset_ = 0, offset_ = 0;
};
