#pragma once

#include "Library/VUtils/log/LogFileDestination.h"
#include "Library/VUtils/log/VConsoleDestination.h"
#include "Library/VUtils/log/VSyslogDestination.h"

class VServer;

// Begins each line of this process in the syslog, those of PAM's modules included, with the
// program's name and the process's number. To be called again after a fork.
void OpenSyslog();

// The destinations of a daemon's log. At first there are none: the start adds those that its mode
// needs. Until the configured topics are applied, errors, warnings and information are written.
class DaemonLog {
 public:
  DaemonLog();
  ~DaemonLog();
  DaemonLog(const DaemonLog&) = delete;
  DaemonLog& operator=(const DaemonLog&) = delete;

  void AddConsole();
  void AddDebugConsole();  // shows what clients send, too
  void AddErrorConsole();  // until the daemon serves
  void RemoveConsole();
  void AddSyslog();
  // Adds the daily files of "Log Folder", if it is set. Returns 0, or a message that was reported.
  uint32_t AddFiles(VServer& server);
  // Returns the same for a folder that is missing and can't be made, without adding anything.
  uint32_t TestFolder();

  // Reports to console and syslog why the program ends. Returns the message.
  uint32_t Fail(const VReportMessageParams& error);

 private:
  uint32_t FailFolder(const VUnicodeString& folder);

  VUnknownPointer<VConsoleDestination> console_ = MakeObject<VConsoleDestination>();
  VUnknownPointer<VSyslogDestination> syslog_ = MakeObject<VSyslogDestination>();
  VUnknownPointer<LogFileDestination> files_;
};
