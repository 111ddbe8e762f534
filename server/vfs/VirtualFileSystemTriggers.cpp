/*
 * Turns what happened to a file or folder into log events and into the triggers that the
 * configuration has for it. Changes of names enter through ReportChange, which logs them if they
 * succeeded and then offers them to FireNamespaceTrigger, successful or not. Failed transfers
 * enter through FireFileTrigger. Both ways end in RunFileEventTriggers, which completes the
 * substitutions and fires the triggers one after the other. The caller's last system error is kept
 * along the way.
 */
#include "Library/VUtils/messages/LastError.h"
#include "server/actions/Trigger.h"
#include "server/interfaces/LogTopics.h"
#include "server/interfaces/SessionLog.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"

VLogEvent VirtualFileSystem::MakeLogEvent(int32_t topic, const VString& path,
                                          uint64_t bytesReceived, uint64_t bytesSent) const {
  VLogEvent event(topic);
  session_.SetLogEventInfo(event);
  // Without a path, the byte counts are left out as well, whatever their values.
  if (!path.IsEmpty()) {
    event.SetUriStem(PathToText(path).c_str());
    event.SetBytesReceived(bytesReceived);
    event.SetBytesSent(bytesSent);
  }
  return event;
}

static const wchar_t* GetName(VirtualFileSystem::Protocol protocol) {
  // The protocol's number is the index, so the names must stay in the order of the enumerators,
  // and a new protocol needs a name here.
  static constexpr const wchar_t* kNames[] = {L"sftp", L"scp", L"ftp", L"ftps", L"http", L"https"};
  return kNames[static_cast<size_t>(protocol)];
}

void VirtualFileSystem::RunFileEventTriggers(const FileEvent& event,
                                             TriggerSubstitutions& substitutions) const {
  const auto config = session_.GetConfig();
  const TriggerGroup triggers = config->GetTriggers(event.event);
  if (triggers.empty()) return;

  // The calls below may change the last error, which the caller may still want to read, so it is
  // put back at the end.
  const int error = VGetLastError();
  substitutions.SetTimeNow();
  substitutions.SetSource(session_.GetClientAddress().Get());
  substitutions.SetUser(*session_.GetUser(), *config);
  substitutions.SetProtocol(GetName(protocol_));
  substitutions.SetFilePath(event.path);
  if (event.oldPath) substitutions.SetOldFilePath(*event.oldPath);
  substitutions.SetErrorCode(static_cast<int>(event.error));

  const VLogEvent record =
      MakeLogEvent(topic::kFiles, event.path, event.bytesReceived, event.bytesSent);
  for (const TriggerInfo& trigger : triggers) {
    Trigger::Fire(event.event, trigger, session_.GetTriggerQueue(), record, substitutions);
  }
  VSetLastError(error);
}

// ---- Changes of names. ----

// For a remote root, the server and the path on it.
VString VirtualFileSystem::DescribePlace(const RealPath& at) const {
  if (IsLocal(at)) return at.path;
  const VirtualRoot::Remote& server = GetRoot(at)->remote;
  // Host "h", port 22 and path "/in/a" give "h:22:/in/a".
  return VString(server.host) + VString(":" + std::to_string(server.port) + ":") + at.path;
}

void VirtualFileSystem::LogChange(uint32_t id, const RealPath& at, const RealPath* to) const {
  const VString path = DescribePlace(at);
  VReportMessageParams message =
      MakeSessionMessage(session_, id, session_.GetUser()->GetDisplayName(), PathToText(path));
  if (to) message.With(PathToText(DescribePlace(*to)));
  // The event carries the first place only. For a rename that is the old name, and the new one
  // appears just in the message.
  VLogEvent event = MakeLogEvent(topic::kFiles, path);
  event.SetReportMessage(message);
  PostLogEvent(event);
}

// Whatever isn't one of the two deletions counts as a created directory, so a new kind of change
// needs its own case. Renames don't get here.
static uint32_t GetChangeMessage(TriggerEvent event) {
  switch (event) {
    case TriggerEvent::FileDelete:
      return msg::FileDeleted;
    case TriggerEvent::FolderDelete:
      return msg::DirectoryDeleted;
    default:
      return msg::DirectoryCreated;
  }
}

void VirtualFileSystem::ReportChange(TriggerEvent event, const Status& status, const RealPath& at,
                                     const RealPath* from) const {
  // After a rename, `at` is the new name. The two are swapped here so that the message has the old
  // name first.
  if (status && from) LogChange(msg::Renamed, *from, &at);
  if (status && !from) LogChange(GetChangeMessage(event), at);
  FireNamespaceTrigger(event, status, at, from);
}

void VirtualFileSystem::FireNamespaceTrigger(TriggerEvent event, const Status& status,
                                             const RealPath& at, const RealPath* from) const {
  // A failed FolderDelete fires its triggers in any case, a failed FileDelete only with
  // FireFileTriggersOnError.
  const bool isFired =
      IsFolderEvent(event) || status.Succeeded() || session_.GetConfig()->FireFileTriggersOnError;
  if (!isFired) return;
  // The event holds just a pointer to this string, so it must live until the triggers have run.
  const VString oldPath = from ? DescribePlace(*from) : VString();
  TriggerSubstitutions substitutions;
  RunFileEventTriggers({.event = event,
                        .path = DescribePlace(at),
                        .oldPath = from ? &oldPath : nullptr,
                        .error = status.GetId()},
                       substitutions);
}

// For transfers whose handle fires nothing, mostly because the file couldn't be opened.
void VirtualFileSystem::FireFileTrigger(bool isUpload, const VString& path, uint32_t error) {
  RealPath at;
  const int lastError = VGetLastError();
  const bool isFound = VirtualToRealPath(path, at).Succeeded();
  VSetLastError(lastError);

  TriggerSubstitutions substitutions;
  substitutions.SetBytes(0);
  substitutions.SetEndOfFile(false);
  // A path that can't be resolved is reported as it was passed in.
  RunFileEventTriggers(
      {.event = isUpload ? TriggerEvent::UploadFailed : TriggerEvent::DownloadFailed,
       .path = isFound ? DescribePlace(at) : path,
       .error = error},
      substitutions);
}
