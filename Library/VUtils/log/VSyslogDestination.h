#pragma once

#include <syslog.h>
#include <unistd.h>

#include <atomic>

#include "Library/VUtils/log/VTextDestination.h"

// Writes to the local syslog service: one system call for each line. While there is no service, the
// system's console gets the errors, and other lines are lost.
class VSyslogDestination : public VTextDestination {
 public:
  // `service` is the path of the socket that the service reads.
  explicit VSyslogDestination(const wchar_t* identity, const char* service = "/dev/log")
      : identity_(identity), service_(service) {}
  ~VSyslogDestination() override { ResetAfterFork(); }

  void SetFacility(int facility) { facility_ = facility; }  // LOG_DAEMON and the like
  void ResetAfterFork() override;

 private:
  void WriteText(int32_t topic, const std::wstring& text) override;
  std::wstring GetReportText(const IReportMessageParams& message) const override;

  bool Send(int severity, const std::string& text);
  int GetSocket();

  const VString identity_;
  const VString service_;
  int facility_ = LOG_DAEMON;
  // Both are found for the first line: until then a daemon still becomes the process that it stays.
  std::atomic<int> socket_ = -1;
  std::atomic<pid_t> process_ = 0;
};

int GetSyslogSeverity(int32_t topic);
// In one line: services may take each for a record, and names that clients send may hold line ends.
std::wstring GetSyslogText(std::wstring text);
// «Jan 31 23:59:59», in English whatever the locale.
std::string GetSyslogTime(VTime time);
