#pragma once

// What can happen in a session and make triggers run.
enum class TriggerEvent {
  Login,
  Logout,
  AuthenticationFailedMax,   // the client may not try again
  AuthenticationFailedOnce,  // every failed log-in, the last one included
  NoVirtualRoots,            // a user who has logged in has no root, or no folder to begin in
  Upload,
  UploadFailed,
  Download,
  DownloadFailed,
  FileRename,
  FileDelete,
  FolderCreate,
  FolderRename,
  FolderDelete,
  FileAdd,  // no program fires this yet
};
inline constexpr int kTriggerEventCount = 15;

// The event's name in log lines; null for a number that is no event.
const wchar_t* TriggerEventName(TriggerEvent event);

constexpr bool IsFolderEvent(TriggerEvent event) {
  return event >= TriggerEvent::FolderCreate && event <= TriggerEvent::FolderDelete;
}
