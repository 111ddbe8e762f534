#pragma once

#include "server/interfaces/IClientSession.h"

// For parts of a session that log: each line begins with the session's number and carries its
// addresses and user.
class Loggable {
 public:
  // The number is %1, the texts follow.
  template <class... Texts>
  void LogMessage(uint32_t id, const Texts&... texts) const {
    VReportMessageParams message(id);
    GetLogSession().InsertSessionId(message);
    (message.AddInsert(texts), ...);
    LogReport(message);
  }
  void LogReport(const IReportMessageParams& message) const;  // with the number in it already
  void LogError(const IReportMessageParams& error) const;     // as «00007: <error>»

 protected:
  virtual ~Loggable() = default;
  virtual IClientSession& GetLogSession() const = 0;
  virtual int32_t GetLogTopic() const { return topic::kAuthentication; }
};
