#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "ftpsd/data/Channel.h"

// What the data side needs of the control connection.
class IFtpDataProcessorSink {
 public:
  virtual void StartDataTls(Channel& channel) = 0;
  virtual void ReportTlsNegotiation(ISslSocket& socket) = 0;
  virtual VUnknownPointer<IWrapperSocket> CreateThrottle() = 0;  // null without a limit
  virtual bool HasClientVanished() const = 0;  // the control connection has ended without QUIT
  // A transfer, or a data connection that no transfer has used yet, went wrong.
  virtual void LogDataFailure(const VReportMessageParams& failure) = 0;
  // The transfer's file is closed. `reply` is the last reply to the client, also after a failure.
  virtual void OnTransferEnded(const VReportMessageParams& reply) = 0;

 protected:
  ~IFtpDataProcessorSink() = default;
};
