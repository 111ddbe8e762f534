#include "server/remote/RemoteRootLog.h"

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/log/VW3CFileDestination.h"
#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/DirectoryTree.h"
#include "Library/VUtils/system/Paths.h"
#include "server/interfaces/ITervox.h"
#include "server/logging/DaemonLogFile.h"
#include "server/logging/LogSettings.h"
#include "server/remote/RemoteMessages.h"
#include "ssh/transport/ITransportSink.h"

RemoteRootLog::RemoteRootLog(IClientSession& session, const VirtualDirectory& root)
    : session_(session), name_(root.name), host_(root.remote.host), port_(root.remote.port) {}

VReportMessageParams RemoteRootLog::MakeMessage(uint32_t id) const {
  VReportMessageParams message(id);
  session_.InsertSessionId(message);
  return message;
}

VLogEvent RemoteRootLog::MakeEvent(int32_t topic, const VReportMessageParams& message) const {
  VLogEvent event(topic);
  session_.SetLogEventInfo(event);
  event.SetReportMessage(message);
  return event;
}

void RemoteRootLog::Log(int32_t topic, uint32_t message, const wchar_t* detail) const {
  PostLogEvent(
      MakeEvent(topic, MakeMessage(message).With(host_).With(std::to_string(port_)).With(detail)));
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
    const auto cause = static_cast<uint32_t>(VGetLastError());
    VReportMessageParams warning = MakeMessage(failure);
    warning.With(folder).AddMessageInsert(cause);
    return PostLogEvent(MakeEvent(topic::kWarning, warning.With(title)));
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
  VReportMessageParams line = MakeMessage(msg::RootLogLine);
  line.With(label ? VReportMessageParams::GetMessageTextForId(label) : L"")
      .With(message.GetTextTrimmed());
  files_->LogEvent(MakeEvent(kind == SSH2::kTraceError ? topic::kError : topic::kDebug, line));
}
