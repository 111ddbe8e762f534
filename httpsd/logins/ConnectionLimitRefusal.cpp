#include "httpsd/logins/ConnectionLimitRefusal.h"

#include "httpsd/message/HttpMessages.h"

ErrorResponse RefuseAtConnectionLimit(const IErrorResponseSink& sink, ConnectionLimit limit,
                                      const VUnicodeString& userName) {
  const VReportMessageParams message = limit == ConnectionLimit::Total
                                           ? MakeMessage(msg::WebTotalLimitExceeded)
                                           : MakeMessage(msg::WebUserLimitExceeded, userName);
  return ErrorResponse::AuthFailure(sink, http_status::kUnauthorized, message, AfterError::Close,
                                    ErrorResponse::Page::Never);
}
