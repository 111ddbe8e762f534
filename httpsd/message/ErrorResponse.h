#pragma once

#include <vector>

#include "httpsd/message/HttpPacket.h"
#include "httpsd/message/IReportingSink.h"

// The answer to a request that failed: a title and a message in XML. After AttachIndexPage, it has
// the browser client's page instead, which shows the log-in form or asks the server for the reason.
class ErrorResponse {
 public:
  // Without `status`, the answer has the one that LookupStatus gives for the message.
  ErrorResponse(const IReportMessageParams& message, std::string_view title,
                AfterError after = AfterError::KeepOpen);
  ErrorResponse(HttpStatus status, const IReportMessageParams& message, std::string_view title,
                AfterError after = AfterError::KeepOpen);

  // Whether a browser gets the log-in page. With Never, none does: the page itself has sent the
  // request.
  enum class Page { ForBrowsers, Never };
  // Asks the client to log in. `status` is 401, or tells why the client's web log-in has ended. The
  // title is "Authorization Required" for 401, else the status's reason phrase.
  static ErrorResponse AuthFailure(const IErrorResponseSink& sink, HttpStatus status,
                                   const IReportMessageParams& message,
                                   AfterError after = AfterError::KeepOpen,
                                   Page page = Page::ForBrowsers);
  static ErrorResponse DisabledMethod(std::string_view method);

  void AttachIndexPage() { hasIndexPage_ = true; }
  void AddHeader(HttpPacket::Group group, std::string name, std::string value);

  bool IsCloseRequested() const { return after_ == AfterError::Close; }
  HttpPacket GetPacket(IErrorResponseSink& sink) const;

 private:
  struct Field {
    HttpPacket::Group group;
    std::string name, value;
  };

  HttpStatus status_;
  std::string title_, text_;
  AfterError after_;
  bool hasIndexPage_ = false;
  std::vector<Field> fields_;
};
