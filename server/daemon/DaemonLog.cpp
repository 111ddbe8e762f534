#include "server/daemon/DaemonLog.h"

#include <unistd.h>

#include <cerrno>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/log/VFileDestination.h"
#include "Library/VUtils/log/VW3CFileDestination.h"
#include "Library/VUtils/system/DirectoryTree.h"
#include "server/daemon/DaemonMessages.h"
#include "server/daemon/VServer.h"
#include "server/logging/DaemonLogFile.h"

static void Add(VReportMessageDestination* destination) {
  GetReportRouter().RemoveDestination(destination);  // or a second call would add it twice
  GetReportRouter().AddDestination(destination);
}

void OpenSyslog() {
  static std::string name;  // the C library keeps a pointer to it
  // LOG_PID would ask the system for the number at each line.
  name = program_invocation_short_name + ('[' + std::to_string(getpid()) + ']');
  openlog(name.c_str(), LOG_CONS, LOG_DAEMON);
}

DaemonLog::DaemonLog() {
  for (VReportMessageDestination* destination :
       std::initializer_list<VReportMessageDestination*>{console_.Get(), syslog_.Get()}) {
    destination->AddTopic(topic::kError, L"err ");
    destination->AddTopic(topic::kWarning, L"warn");
    destination->AddTopic(topic::kInformation, L"info");
  }
}

DaemonLog::~DaemonLog() {
  GetReportRouter().RemoveAllDestinations();
  closelog();
}

void DaemonLog::AddConsole() {
  Add(console_.Get());
}

void DaemonLog::AddDebugConsole() {
  console_->SetShowsLog();
  AddConsole();
}

void DaemonLog::AddErrorConsole() {
  console_->SetShowsOnlyErrors();
  AddConsole();
}

void DaemonLog::RemoveConsole() {
  GetReportRouter().RemoveDestination(console_.Get());
}

void DaemonLog::AddSyslog() {
  OpenSyslog();
  if (const auto config = GetServerConfig()) {
    syslog_->SetFacility(static_cast<int>(config->SyslogFacility.GetValue()));
  }
  Add(syslog_.Get());
}

uint32_t DaemonLog::AddFiles(VServer& server) {
  const auto config = GetServerConfig();
  if (config->UseW3CLogging) {
    files_ = MakeObject<DaemonLogFile<VW3CFileDestination>>(
        syslog_.Get(), server.GetProductTitle().c_str(), server.GetLogFileSink());
  } else {
    files_ = MakeObject<DaemonLogFile<VFileDestination>>(syslog_.Get(), server.GetLogFileSink());
  }
  server.SetLogFileDestination(files_.Get());

  const VUnicodeString folder = config->LogFolder->c_str();
  if (folder.IsEmpty()) return 0;
  if (!CreateDirectoryTree(folder.c_str()) || !files_->SetLogFolder(folder.c_str())) {
    return FailFolder(folder);
  }
  Add(files_.Get());
  return 0;
}

uint32_t DaemonLog::TestFolder() {
  const VUnicodeString folder = GetServerConfig()->LogFolder->c_str();
  return folder.IsEmpty() || CanCreateDirectoryTree(folder.c_str()) ? 0 : FailFolder(folder);
}

uint32_t DaemonLog::FailFolder(const VUnicodeString& folder) {
  const auto cause = static_cast<uint32_t>(VGetLastError());
  VReportMessageParams error(msg::LogFolderNotUsable);
  error.With(folder).AddMessageInsert(cause);
  return Fail(error);
}

uint32_t DaemonLog::Fail(const VReportMessageParams& error) {
  AddConsole();
  AddSyslog();
  ReportMessage(topic::kError, error);
  return error.GetMessageId();
}
