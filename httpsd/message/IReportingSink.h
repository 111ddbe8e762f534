#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "Library/VUtils/log/VLogEvent.h"
#include "httpsd/text/AsciiText.h"
#include "server/interfaces/LogTopics.h"

class ErrorResponse;

namespace topic {
inline constexpr int32_t kHttps = kFiles;  // requests have the topic of file operations
}

// Whether the connection stays open after an error.
enum class AfterError { KeepOpen, Close };

// Used by MakeMessage. Narrow text is bytes from a client; another message is inserted as one line.
void AddHttpInsert(VReportMessageParams& message, std::string_view bytes);
void AddHttpInsert(VReportMessageParams& message, std::wstring_view text);
void AddHttpInsert(VReportMessageParams& message, const IReportMessageParams& other);
template <class... Inserts>
VReportMessageParams MakeMessage(uint32_t id, const Inserts&... inserts) {
  VReportMessageParams message(id);
  (AddHttpInsert(message, inserts), ...);
  return message;
}

// What an error page needs to know of the request that it answers.
class IErrorResponseSink {
 public:
  virtual bool IsBodyAllowed() const = 0;  // false for HEAD
  // Whether this connection has TLS. HttpHeaders::IsSecure also counts TLS that ends at a proxy.
  virtual bool IsSecure() const = 0;
  // See HttpHeaders.
  virtual bool IsBrowser() const = 0;
  virtual bool GetsBasicChallenge() const = 0;

  // The browser client's page. Nothing if it isn't installed.
  virtual std::optional<std::string> ReadIndexPage() = 0;

 protected:
  ~IErrorResponseSink() = default;
};

// What happens to a request is reported here: to the session's log, and to the client.
class IReportingSink : public IErrorResponseSink {
 public:
  virtual uint32_t GetSessionId() const = 0;
  virtual int GetDebugLevel() const = 0;
  virtual bool IsLogged(int32_t) const { return true; }  // whether any log takes the topic
  virtual void LogReport(const IReportMessageParams& message, int32_t topic) = 0;
  // Answers the request and ends it. If the answer has begun already, only closes the connection;
  // if it is complete, does nothing.
  virtual void SendErrorResponse(const ErrorResponse& response) = 0;

  // Logs a message whose first insert is the session's number.
  template <class... Inserts>
  void Log(int32_t topic, uint32_t id, const Inserts&... inserts) {
    if (!IsLogged(topic)) return;
    LogReport(MakeMessage(id, GetSessionText(), inserts...), topic);
  }
  // The HTTP status is what LookupStatus has for the message.
  void SendError(const IReportMessageParams& message, std::string_view title,
                 AfterError after = AfterError::KeepOpen);
  void LogAndSendError(const IReportMessageParams& message, std::string_view title,
                       AfterError after = AfterError::KeepOpen);

  // Headers are traced from debug level 5 on, without credentials.
  bool TracesHeaders() const { return GetDebugLevel() >= 5; }
  void TraceHeader(const char* direction, std::string_view name, std::string_view value);

 protected:
  ~IReportingSink() = default;

 private:
  std::string GetSessionText() const;
};

// Returns «Basic XXXXXXXX» for an "Authorization" value: only its scheme is shown.
std::string MaskCredentials(std::string_view value);
