#pragma once

#include "httpsd/forms/PostAction.h"

// POST: the actions of the browser client. A multipart body is an upload; a url-encoded one names
// its action in the field "request". The action decides whether the request must be authorized.
class PostProcessor final : public RequestProcessor {
 public:
  PostProcessor(IRequestProcessorSink& sink, IWebLogin& login)
      : RequestProcessor(sink), login_(login) {}

  void End() override;

 private:
  bool NeedsAuthorization(const std::string&) override { return false; }
  void ProcessData(HttpData& data) override;

  void ChooseAction(HttpData& data);
  void StartUpload(HttpData& data);
  void DispatchFormRequest(HttpData& data);
  void RefuseAsMalformed(const IReportMessageParams& cause);
  void Refuse(const VReportMessageParams& message, const char* title);

  IWebLogin& login_;
  std::optional<FormFieldMap> fields_;
  ProcessorPointer action_;
};
