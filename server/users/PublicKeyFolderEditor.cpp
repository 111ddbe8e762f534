#include "server/users/PublicKeyFolderEditor.h"

#include <sys/stat.h>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/DirectoryTree.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "server/users/PublicKeyFolder.h"
#include "server/users/UserMessages.h"
#include "server/users/UserPaths.h"
#include "ssh/keys/KeyFileFormats.h"

bool PublicKeyFolderEditor::AddKey(const SSH2::PublicKey& key) {
  // Under the user's own umask group and others might write to the file, and the key wouldn't
  // count.
  const mode_t usersUmask = umask(077);
  const bool isSaved = SaveKey(key);
  umask(usersUmask);
  return isSaved;
}

bool PublicKeyFolderEditor::SaveKey(const SSH2::PublicKey& key) {
  clientMessage_.Reset(0);
  logMessage_.Reset(0);
  if (SharesKeyFolder(*session_.GetUser()))
    return Fail(VReportMessageParams(msg::PublicKeyFolderShared));
  const VSecurityAttributes forOwner(0700);
  if (!CreateDirectoryTree(folder_.c_str(), &forOwner)) {
    return FailToOpen(VReportMessageParams(VGetLastError()));
  }
  PublicKeyFolder folder(folder_, session_);
  if (!folder.IsUsable()) return FailToOpen(folder.GetLastError());
  for (std::unique_ptr<SSH2::PublicKey> present; folder.Next(present);) {
    if (present && present->Equals(key)) {
      return Fail(VReportMessageParams(msg::PublicKeyExists).With(folder.GetCurrentName()));
    }
  }

  const VUnicodeString name = GetKeyFileName(key);
  const VUnicodeString path = VCombinePath(folder_, name);
  if (VFileStatus(path.c_str()).Exists()) {
    return Fail(VReportMessageParams(msg::PublicKeyFileNameTaken).With(name));
  }
  const auto file = SSH2::CreateKeyFileByFormat(SSH2::KeyFileFormat::StandardPublic, path.c_str());
  return file->SavePublicKey(key) ||
         FailAtFile(msg::PublicKeyFileNotSaved, path, file->GetLastError());
}

bool PublicKeyFolderEditor::RemoveKey(const SSH2::PublicKey& key) {
  clientMessage_.Reset(0);
  logMessage_.Reset(0);
  if (SharesKeyFolder(*session_.GetUser()))
    return Fail(VReportMessageParams(msg::PublicKeyFolderShared));
  PublicKeyFolder folder(folder_, session_);
  if (!folder.IsUsable()) return FailToOpen(folder.GetLastError());
  bool isFound = false;
  for (std::unique_ptr<SSH2::PublicKey> present; folder.Next(present);) {
    if (!present || !present->Equals(key)) continue;
    isFound = true;
    SSH2::KeyStore& file = *folder.GetCurrentStore();
    if (file.RemoveKey(key)) continue;
    FailAtFile(msg::PublicKeyFileNotRemoved, folder.GetCurrentPath(), file.GetLastError());
  }
  return isFound ? clientMessage_ == 0 : Fail(VReportMessageParams(msg::PublicKeyNotFound));
}

bool PublicKeyFolderEditor::Fail(const VReportMessageParams& message) {
  clientMessage_ = logMessage_ = message;
  return false;
}

bool PublicKeyFolderEditor::FailToOpen(const VReportMessageParams& cause) {
  const wchar_t* const text = cause.GetSingleLineTextTrimmed();
  clientMessage_ = VReportMessageParams(msg::PublicKeyFolderNotOpened).With(text);
  logMessage_ = VReportMessageParams(msg::NamedPublicKeyFolderNotOpened).With(folder_).With(text);
  return false;
}

bool PublicKeyFolderEditor::FailAtFile(uint32_t logId, const VUnicodeString& path,
                                       const VReportMessageParams& cause) {
  clientMessage_ = cause;
  logMessage_ = VReportMessageParams(logId).With(path).With(cause.GetSingleLineTextTrimmed());
  return false;
}
