#pragma once

#include "Library/VUtils/log/LogFileDestination.h"
#include "Library/VUtils/log/VConsoleDestination.h"
#include "Library/VUtils/log/VSyslogDestination.h"

class VServer;

// Where a daemon reports. At first nothing is written anywhere: what a start has to say depends on
// who hears it. Until the configured topics are applied, those of errors, warnings and information
// are written.
class DaemonLog {
 public:
  explicit DaemonLog(const wchar_t* program);
  ~DaemonLog();
  DaemonLog(const DaemonLog&) = delete;
  DaemonLog& operator=(const DaemonLog&) = delete;

  void AddConsole();
  void AddDebugConsole();  // shows what clients send, too
  void AddErrorConsole();  // for as long as somebody waits for the start
  void RemoveConsole();
  void AddSyslog();
  // The daily files of "Log Folder", if there is one. 0 or a message, which was reported.
  uint32_t AddFiles(VServer& server);
  // Whether the folder is there or can be made. The same answer.
  uint32_t TestFolder();

  // Tells whoever started the program why it ends. Answers the message.
  uint32_t Fail(const VReportMessageParams& error);

 private:
  uint32_t FailFolder(const VUnicodeString& folder);

  const VString program_;  // openlog keeps a pointer to it
  VUnknownPointer<VConsoleDestination> console_ = MakeObject<VConsoleDestination>();
  VUnknownPointer<VSyslogDestination> syslog_ = MakeObject<VSyslogDestination>();
  VUnknownPointer<LogFileDestination> files_;
};
