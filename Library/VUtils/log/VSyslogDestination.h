#pragma once

#include <syslog.h>
#include <unistd.h>

#include <atomic>
#include <deque>

#include "Library/VUtils/log/VTextDestination.h"
#include "Library/VUtils/loop/Deadline.h"

// Writes to the local syslog service: one system call for each line. While there is no service, the
// system's console gets the errors, and other lines are lost. While it takes none, they wait here:
// any user can keep it busy with large messages of his own, and nobody else's work waits for that.
class VSyslogDestination : public VTextDestination {
 public:
  // `service` is the path of the socket that the service reads.
  explicit VSyslogDestination(const wchar_t* identity, const char* service = "/dev/log")
      : identity_(identity), service_(service) {}
  ~VSyslogDestination() override;

  void SetFacility(int facility) { facility_ = facility; }  // LOG_DAEMON and the like
  void ResetAfterFork() override;
  void Finish() override;

 private:
  void WriteText(int32_t topic, const std::wstring& text) override;
  std::wstring GetReportText(const IReportMessageParams& message) const override;

  std::string FormatLine(int severity, const std::string& text);
  bool Send(const std::string& line, int flags);
  int GetSocket();
  // On the loop's thread.
  void Keep(std::string line);
  bool SendWaiting();  // false when some still do

  const VString identity_;
  const VString service_;
  int facility_ = LOG_DAEMON;
  // Both are found for the first line: until then a daemon still becomes the process that it stays.
  std::atomic<int> socket_ = -1;
  std::atomic<pid_t> process_ = 0;
  std::deque<std::string> waiting_;
  size_t waitingBytes_ = 0, lostLines_ = 0;
  Deadline nextTry_;
};

int GetSyslogSeverity(int32_t topic);
// In one line: services may take each for a record, and names that clients send may hold line ends.
std::wstring GetSyslogText(std::wstring text);
// «Jan 31 23:59:59», in English whatever the locale.
std::string GetSyslogTime(VTime time);
