#pragma once

#include <syslog.h>

#include "Library/VUtils/log/VTextDestination.h"

// Writes to the local syslog service, as the program has opened it with openlog.
class VSyslogDestination : public VTextDestination {
 public:
  void SetFacility(int facility) { facility_ = facility; }  // LOG_DAEMON and the like

 private:
  void WriteText(int32_t topic, const std::wstring& text) override;
  std::wstring GetReportText(const IReportMessageParams& message) const override;

  int facility_ = LOG_DAEMON;
};

int GetSyslogSeverity(int32_t topic);
// In one line, whatever names clients send: services may take each line for a record.
std::wstring GetSyslogText(std::wstring text);
