#include "config/triggers/TriggerEvent.h"

const wchar_t* TriggerEventName(TriggerEvent event) {
  switch (event) {
    case TriggerEvent::Login:
      return L"Login";
    case TriggerEvent::Logout:
      return L"Logout";
    case TriggerEvent::AuthenticationFailedMax:
      return L"Authentication Failed Max";
    case TriggerEvent::AuthenticationFailedOnce:
      return L"Authentication Failed Once";
    case TriggerEvent::NoVirtualRoots:
      return L"No Virtual Roots";
    case TriggerEvent::Upload:
      return L"Upload";
    case TriggerEvent::UploadFailed:
      return L"Upload Failed";
    case TriggerEvent::Download:
      return L"Download";
    case TriggerEvent::DownloadFailed:
      return L"Download Failed";
    case TriggerEvent::FileRename:
      return L"File Rename";
    case TriggerEvent::FileDelete:
      return L"File Delete";
    case TriggerEvent::FolderCreate:
      return L"Folder Create";
    case TriggerEvent::FolderRename:
      return L"Folder Rename";
    case TriggerEvent::FolderDelete:
      return L"Folder Delete";
    case TriggerEvent::FileAdd:
      return L"File Add";
  }
  return nullptr;
}
