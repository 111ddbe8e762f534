#pragma once

#include "Library/VUtils/log/LogFileDestination.h"
#include "Library/VUtils/log/VConsoleDestination.h"
#include "Library/VUtils/log/VSyslogDestination.h"

class VServer;

// From now on, each line of this process in the syslog begins with the program's name and the
// process's number, also the lines of PAM's modules. Called again after a fork.
void OpenSyslog();

// The destinations of a daemon's log. DaemonMain adds those that the run mode needs. Until the
// configured topics are applied, errors, warnings and information are written.
class DaemonLog {
 public:
  DaemonLog();
  ~DaemonLog();
  DaemonLog(const DaemonLog&) = delete;
  DaemonLog& operator=(const DaemonLog&) = delete;

  void AddConsole();
  void AddDebugConsole();  // shows lines as the log files have them
  void AddErrorConsole();  // shows errors only
  void RemoveConsole();
  void AddSyslog();
  // Adds the daily files of "Log Folder", if it is set. Returns 0, or the message that Fail has
  // reported.
  uint32_t AddFiles(VServer& server);
  // Only tests whether the log folder exists or can be created. Returns the same as AddFiles.
  uint32_t TestFolder();

  // Reports to console and syslog why the program ends. Returns the message.
  uint32_t Fail(const VReportMessageParams& error);

 private:
  uint32_t FailFolder(const VUnicodeString& folder);

  VUnknownPointer<VConsoleDestination> console_ = MakeObject<VConsoleDestination>();
  VUnknownPointer<VSyslogDestination> syslog_ = MakeObject<VSyslogDestination>();
  VUnknownPointer<LogFileDestination> files_;
};
