#include "server/remote/RemoteRootLog.h"

#include "Library/VUtils/log/VW3CFileDestination.h"
#include "Library/VUtils/system/DirectoryTree.h"
#include "Library/VUtils/system/Paths.h"
#include "server/interfaces/ITervox.h"
#include "server/interfaces/SessionLog.h"
#include "server/logging/DaemonLogFile.h"
#include "server/logging/LogSettings.h"
#include "server/remote/RemoteMessages.h"
#include "ssh/transport/ITransportSink.h"

RemoteRootLog::RemoteRootLog(IClientSession& session, const VirtualDirectory& root)
    : session_(session), name_(root.name), host_(root.remote.host), port_(root.remote.port) {}

void RemoteRootLog::Log(int32_t topic, uint32_t message, const wchar_t* detail) const {
  LogForSession(session_, topic, message, host_, std::to_string(port_), detail);
}

void RemoteRootLog::OpenOwnFiles() {
  const auto config = GetServerConfig();
  if (std::exchange(isTried_, true) || config->LogFolder->IsEmpty()) return;
  const VUnicodeString folder = VCombinePath(config->LogFolder->c_str(), VReplaceCharacters(name_));
  const VUnicodeString title = GetServer()->GetProductTitle();
  const auto files = MakeObject<DaemonLogFile<VW3CFileDestination>>(
      /*fallback=*/nullptr, title.c_str(), /*owner=*/nullptr);

  const uint32_t failure = !CreateDirectoryTree(folder.c_str())   ? msg::RootLogFolderNotCreated
                           : !files->SetLogFolder(folder.c_str()) ? msg::RootLogFileNotOpened
                                                                  : 0;
  if (failure != 0) {
    return LogForSession(session_, topic::kWarning, failure, folder, ErrorText(), title);
  }
  ApplyLogSettings(*files, *config);
  if (!config->LogTopicDebug) AddPaddedTopic(*files, topic::kDebug, L"dbg");
  files->SetDaysToKeep(static_cast<int>(config->LogFilesMaintained));
  files_ = files.Get();
}

void RemoteRootLog::Trace(const IReportMessageParams& message, uint32_t flags) const {
  static constexpr uint32_t kLabels[] = {msg::RootLogFromRemote, msg::RootLogToRemote, 0,
                                         msg::RootLogNonfatalError};
  constexpr uint32_t kKindBits = 0xF;
  if (!files_) return;
  const uint32_t kind = flags & kKindBits;
  const uint32_t label = kind < std::size(kLabels) ? kLabels[kind] : 0;
  const std::wstring direction = label ? VReportMessageParams::GetMessageTextForId(label) : L"";
  files_->LogEvent(MakeSessionEvent(
      session_, kind == SSH2::kTraceError ? topic::kError : topic::kDebug,
      MakeSessionMessage(session_, msg::RootLogLine, direction, message.GetTextTrimmed())));
}
