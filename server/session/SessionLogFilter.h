#pragma once

#include <functional>

#include "Library/VUtils/log/VReportMessageRouter.h"
#include "server/interfaces/IClientSession.h"
#include "server/session/LogAllowance.h"

// Limits how much a client makes its session log. Log-ins, bans, and what users do with files are
// always written. A connection that causes many records without a log-in is ended.
class SessionLogFilter final : public IReportFilter {
 public:
  // For such a connection `onTooMuch` is called once, from within the call that logs.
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
  LogAllowance allowance_{20'000'000};  // the replies to 50,000 uploads over FTPS
};
