#pragma once

#include "httpsd/forms/FormFieldMap.h"
#include "httpsd/forms/IWebLogin.h"
#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/RequestProcessor.h"

// What the actions of url-encoded forms use. All of it must outlive the action.
struct FormRequest {
  IRequestProcessorSink& sink;
  IWebLogin& login;
  const FormFieldMap& fields;
};

// An action that the browser client requests with a POST.
class PostAction : public RequestProcessor {
 protected:
  PostAction(IRequestProcessorSink& sink, const char* name) : RequestProcessor(sink), name_(name) {}

  void ReportMalformedRequest(const IReportMessageParams& cause) {
    sink_.LogAndSendError(MakeMessage(msg::PostActionMalformed, name_, cause), kMalformedTitle);
  }

  // If the field is missing, sends the message `missing` to the client and returns null.
  const std::string* RequireField(const FormFieldMap& fields, std::string_view name,
                                  uint32_t missing) {
    const std::string* const value = fields.Find(name);
    if (!value) ReportMalformedRequest(VReportMessageParams(missing));
    return value;
  }

 private:
  const char* const name_;
};
