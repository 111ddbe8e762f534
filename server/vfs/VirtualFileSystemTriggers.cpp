#include "Library/VUtils/messages/LastError.h"
#include "server/actions/Trigger.h"
#include "server/interfaces/LogTopics.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VirtualFileSystem.h"

VLogEvent VirtualFileSystem::MakeLogEvent(int32_t topic, const VString& path,
                                          uint64_t bytesReceived, uint64_t bytesSent) const {
  VLogEvent event(topic);
  session_.SetLogEventInfo(event);
  if (!path.IsEmpty()) {
    event.SetUriStem(PathToText(path).c_str());
    event.SetBytesReceived(bytesReceived);
    event.SetBytesSent(bytesSent);
  }
  return event;
}

void VirtualFileSystem::RunFileEventTriggers(const FileEvent& event,
                                             TriggerSubstitutions& substitutions) {
  const auto config = session_.GetConfig();
  const TriggerGroup triggers = config->GetTriggers(event.event);
  if (triggers.empty()) return;

  const int error = VGetLastError();
  substitutions.SetTimeNow();
  substitutions.SetSource(session_);
  substitutions.SetUser(*session_.GetUser(), *config);
  substitutions.SetProtocol(GetProtocolName());
  substitutions.SetFilePath(event.path);
  if (event.oldPath) substitutions.SetOldFilePath(*event.oldPath);
  substitutions.SetErrorCode(static_cast<int>(event.error));

  const VLogEvent record =
      MakeLogEvent(topic::kSftp, event.path, event.bytesReceived, event.bytesSent);
  for (const TriggerInfo& trigger : triggers) {
    Trigger::Fire(event.event, trigger, session_.GetTriggerQueue(), record, substitutions);
  }
  VSetLastError(error);
}

void VirtualFileSystem::FireNamespaceTrigger(TriggerEvent event, const Status& status,
                                             const VString& path, const VString* oldPath) {
  const bool isFired =
      IsFolderEvent(event) || status.Succeeded() || session_.GetConfig()->FireFileTriggersOnError;
  if (!isFired) return;
  TriggerSubstitutions substitutions;
  RunFileEventTriggers({event, path, oldPath, 0, 0, status.GetId()}, substitutions);
}

void VirtualFileSystem::FireFileTrigger(bool isUpload, const VString& path, uint32_t error) {
  RealPath at;
  const int lastError = VGetLastError();
  const bool isFound = VirtualToRealPath(path, at).Succeeded();
  VSetLastError(lastError);

  TriggerSubstitutions substitutions;
  substitutions.SetBytes(0);
  substitutions.SetEndOfFile(false);
  RunFileEventTriggers({isUpload ? TriggerEvent::UploadFailed : TriggerEvent::DownloadFailed,
                        isFound ? at.path : path, nullptr, 0, 0, error},
                       substitutions);
}
