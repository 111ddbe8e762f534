#pragma once

#include <functional>

#include "Library/VUtils/log/VReportMessageRouter.h"
#include "server/interfaces/IClientSession.h"
#include "server/session/LogAllowance.h"

// Bounds what a session's client makes it log. Log-ins, bans, and what users do with files are
// always written. A connection that causes many records without a log-in is to end.
class SessionLogFilter final : public IReportFilter {
 public:
  // `onTooMuch` is called once, in the middle of whatever logs, for such a connection.
  SessionLogFilter(const IClientSession& session, std::function<void()> onTooMuch);
  ~SessionLogFilter();
  SessionLogFilter(const SessionLogFilter&) = delete;
  SessionLogFilter& operator=(const SessionLogFilter&) = delete;

  bool Admits(const VLogEvent& event) override;

 private:
  void CountForStranger(const VLogEvent& event);

  const IClientSession& session_;
  std::function<void()> onTooMuch_;
  size_t sizeWithoutLogin_ = 0;
  LogAllowance allowance_;
};
