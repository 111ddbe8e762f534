#pragma once

#include "httpsd/forms/FormFieldMap.h"
#include "httpsd/forms/IWebLogin.h"
#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/RequestProcessor.h"

// What an action of a url-encoded form is made of. All of it outlives the action.
struct FormRequest {
  IRequestProcessorSink& sink;
  IWebLogin& login;
  const FormFieldMap& fields;
};

// What the browser client asks for with a POST. It answers the request by itself.
class PostAction : public RequestProcessor {
 protected:
  PostAction(IRequestProcessorSink& sink, const char* name) : RequestProcessor(sink), name_(name) {}

  void ReportMalformedRequest(const IReportMessageParams& cause) {
    sink_.LogAndSendError(MakeMessage(msg::PostActionMalformed, name_, cause), kMalformedTitle);
  }

  // Null: the client has got the message.
  const std::string* RequireField(const FormFieldMap& fields, std::string_view name,
                                  uint32_t missing) {
    const std::string* const value = fields.Find(name);
    if (!value) ReportMalformedRequest(VReportMessageParams(missing));
    return value;
  }

 private:
  const char* const name_;
};
