/*
 * Builds a session's configuration in steps: copy the one below, apply the file, resolve the
 * access lists, make the filter lists, open the log. A fault in the file or its lists ends Load
 * with null. A log that can't be opened only causes a warning, and the session goes on with the
 * destinations it had. What OpenLog changes in the report router, the destructor takes back.
 */
#include "server/session/Subconfiguration.h"

#include <utility>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/log/VSyslogDestination.h"
#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/DirectoryTree.h"
#include "config/filters/FilterMessages.h"
#include "server/interfaces/ITervox.h"
#include "server/logging/LogSettings.h"
#include "server/logging/SessionLogDestination.h"
#include "server/session/SessionMessages.h"

std::unique_ptr<Subconfiguration> Subconfiguration::Load(const VUnicodeString& path,
                                                         const uint32_t& sessionId,
                                                         const Subconfiguration* below,
                                                         IReportMessageParams& error) {
  // Works on a copy, so that the file's values reach neither the server's configuration nor
  // `below`.
  auto config = std::make_shared<KovelConfig>(below ? *below->config_ : *GetServerConfig());
  if (!config->ApplySubconfiguration(ConfigText::Read(path), error) ||
      !config->ResolveAccessLists(AccessControlList::Warnings::Omit, error)) {
    return nullptr;
  }
  std::unique_ptr<Subconfiguration> result(new Subconfiguration(std::move(config)));
  result->OpenLog(sessionId, below);
  return result;
}

// The filter lists are made from config_, which must therefore stay declared before them.
Subconfiguration::Subconfiguration(std::shared_ptr<KovelConfig> config)
    : config_(std::move(config)),
      connectionFilters_(
          config_->ConnectionFilterTableV2.CreateFilterList(msg::ConnectionFilterNotValid)),
      portForwardFilters_(
          config_->PortForwardFilterTableV2.CreateFilterList(msg::PortForwardFilterNotValid)) {}

// The own log goes off before the replaced one comes back, so no line lands in both.
Subconfiguration::~Subconfiguration() {
  if (log_) GetReportRouter().RemoveDestination(log_.Get());
  if (replacedLog_) GetReportRouter().AddDestination(replacedLog_.Get());
}

// Changes the object that GetConfig hands out, so its holders see the new lists. The filter lists
// stay as Load made them.
void Subconfiguration::ResolveAccessLists() {
  config_->UserDatabaseFile.ShareDatabaseOf(GetServerConfig()->UserDatabaseFile);
  VReportMessageParams ignored;  // Load has refused a file with faulty lists
  config_->ResolveAccessLists(AccessControlList::Warnings::Omit, ignored);
}

// Where the session's log file reports its own failures, such as a full disk.
static VUnknownPointer<VSyslogDestination> CreateFallback(const KovelConfig& config) {
  auto syslog = MakeObject<VSyslogDestination>();
  AddPaddedTopic(*syslog, topic::kError, L"err");
  AddPaddedTopic(*syslog, topic::kWarning, L"warn");
  AddPaddedTopic(*syslog, topic::kInformation, L"info");
  syslog->SetFacility(static_cast<int>(config.SyslogFacility.GetValue()));
  return syslog;
}

void Subconfiguration::OpenLog(const uint32_t& sessionId, const Subconfiguration* below) {
  const VUnicodeString& folder = config_->LogFolder;
  if (folder.IsEmpty() || folder == GetServerConfig()->LogFolder) return;

  const auto log = CreateSessionLogDestination(config_->UseW3CLogging, sessionId,
                                               CreateFallback(*config_).Get());
  // Reads the last error only when called, so it must directly follow the call that failed.
  const auto fail = [&](uint32_t id) {
    const VReportMessageParams cause(static_cast<uint32_t>(VGetLastError()));
    Report(topic::kWarning, id, folder, cause.GetSingleLineTextTrimmed(),
           GetServer()->GetProductTitle());
  };
  if (!CreateDirectoryTree(folder.c_str())) return fail(msg::SessionLogFolderNotCreated);
  if (!log->SetLogFolder(folder.c_str())) return fail(msg::SessionLogFileNotOpened);
  ApplyLogSettings(*log, *config_);
  // Set after ApplyLogSettings, and from the server's configuration, so that the server's value
  // counts and not the file's.
  log->SetDaysToKeep(static_cast<int>(GetServerConfig()->LogFilesMaintained));

  // Done only now that the new log is open: after a failure above, the log of `below` is still on.
  if (below && below->log_ && below->config_->LogFolder == folder) {
    replacedLog_ = below->log_;
    GetReportRouter().RemoveDestination(replacedLog_.Get());
  }
  GetReportRouter().AddDestination(log.Get());
  log_ = log;
}
