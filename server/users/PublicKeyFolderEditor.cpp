#include "server/users/PublicKeyFolderEditor.h"

#include <sys/stat.h>

#include <cerrno>
#include <string>

#include "CommonCrypto/SystemRandom.h"
#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "server/users/PublicKeyFolder.h"
#include "server/users/UserMessages.h"
#include "server/users/UserPaths.h"
#include "ssh/keys/KeyFileFormats.h"

bool PublicKeyFolderEditor::AddKey(const SSH2::PublicKey& key) {
  // KeyStore makes public key files readable for everybody, as far as the umask allows.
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
  if (!KeyFolderPlace().Make(folder_, *session_.GetUser())) {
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
  const KeyFolderPlace& place = folder.GetPlace();
  if (VFileStatus(place.GetPath(name).c_str(), /*noFollow=*/place.ForbidsLinks()).Exists()) {
    return Fail(VReportMessageParams(msg::PublicKeyFileNameTaken).With(name));
  }
  const auto file = SSH2::CreateKeyFileByFormat(SSH2::KeyFileFormat::StandardPublic, path.c_str());
  return EditFile(place, name, *file, &SSH2::KeyStore::SavePublicKey, key) ||
         FailAtFile(msg::PublicKeyFileNotSaved, path, file->GetLastError());
}

// If a key file is a link, KeyStore writes to the link's target. Internal users can replace each
// other's key files by links at any moment, so their files are written under a random name, and
// then renamed.
bool PublicKeyFolderEditor::EditFile(const KeyFolderPlace& place, const VUnicodeString& name,
                                     SSH2::KeyStore& file, Edit edit, const SSH2::PublicKey& key) {
  if (!place.ForbidsLinks()) return (file.*edit)(key);
  uint64_t number;
  if (!ReadSystemRandom(&number, sizeof number)) {
    file.SetLastError(VReportMessageParams(VGetLastError()));
    return false;
  }
  const VUnicodeString path = place.GetPath(name);
  const VUnicodeString randomPath = path + L"." + std::to_wstring(number).c_str();
  file.SetName(randomPath.c_str());
  if (!(file.*edit)(key)) return false;
  if (VMoveFile(randomPath.c_str(), path.c_str())) return true;
  file.SetLastError(VReportMessageParams(VGetLastError()));
  VDeleteFile(randomPath.c_str());
  return false;
}

bool PublicKeyFolderEditor::RemoveFrom(const PublicKeyFolder& folder, const SSH2::PublicKey& key) {
  const KeyFolderPlace& place = folder.GetPlace();
  const VUnicodeString& name = folder.GetCurrentName();
  SSH2::KeyStore& file = *folder.GetCurrentStore();
  if (EditFile(place, name, file, &SSH2::KeyStore::RemoveKey, key)) return true;
  // KeyStore deletes a file that loses its last key. For the random name that fails with ENOENT, so
  // the file itself is deleted here.
  if (!place.ForbidsLinks() || file.GetLastError() != ENOENT) return false;
  if (VDeleteFile(place.GetPath(name).c_str()) || VGetLastError() == ENOENT) return true;
  file.SetLastError(VReportMessageParams(VGetLastError()));
  return false;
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
    if (RemoveFrom(folder, key)) continue;
    FailAtFile(msg::PublicKeyFileNotRemoved, folder.GetCurrentPath(),
               folder.GetCurrentStore()->GetLastError());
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
