#include "server/users/PublicKeyFolder.h"

#include <fcntl.h>

#include <system_error>

#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "server/interfaces/RunAs.h"
#include "server/users/UserFile.h"
#include "server/users/UserLog.h"
#include "server/users/UserMessages.h"
#include "ssh/keys/KeyFile.h"

PublicKeyFolder::PublicKeyFolder(const VUnicodeString& folder, IClientSession& session,
                                 const KeyFolderChecks& checks)
    : folder_(folder), session_(session), user_(session.GetUser()), isCommon_(checks.isCommon) {
  if (isCommon_) place_.SetCommon(folder);
  const bool isFound = isCommon_ || place_.Find(folder, *user_);
  if (const int cause = isFound ? listing_.Open(place_.GetPath().c_str()) : VGetLastError()) {
    isUsable_ = false;
    error_.Reset(cause);
    Log(MakeSessionMessage(*user_, msg::PublicKeyFolderNotUsable, folder, ErrorText{cause}));
  } else if (checks.folders) {
    CheckFolders(checks.boundary);
  }
}

void PublicKeyFolder::CheckFolders(const VUnicodeString& boundary) {
  const auto isBoundary = [&](const VUnicodeString& path) {
    VUnicodeString rest;
    return !boundary.IsEmpty() && VMakeRelativePath(rest, boundary, path, true) && rest.IsEmpty();
  };
  for (VUnicodeString path = folder_; !path.IsEmpty() && !isBoundary(path);
       path = VGetDirectoryPart(path)) {
    const Fault fault = FindFault(VFileStatus(path.c_str()).GetStat());
    if (fault == Fault::None) continue;
    isUsable_ = false;
    const uint32_t reason =
        fault == Fault::Writable ? msg::PublicKeyFolderWritable : msg::PublicKeyFolderOfStranger;
    return Log(VReportMessageParams(reason).With(folder_).With(path));
  }
}

PublicKeyFolder::Fault PublicKeyFolder::FindFault(const struct stat& status) const {
  if (status.st_mode & (S_IWGRP | S_IWOTH)) return Fault::Writable;
  const bool isKnown = isCommon_ || status.st_uid == 0 || status.st_uid == user_->GetUid();
  return isKnown ? Fault::None : Fault::OfStranger;
}

void PublicKeyFolder::Log(const VReportMessageParams& message) const {
  LogForUser(*user_, user_->GetDisplayName(), topic::kAuthentication, message);
}

void PublicKeyFolder::BeginWith(const VUnicodeString& name) {
  first_ = name;
  isFirstNext_ = VFileStatus(place_.GetPath(name).c_str()).Exists();
}

bool PublicKeyFolder::Next(std::unique_ptr<SSH2::PublicKey>& key) {
  key.reset();
  error_.Reset(0);
  if (!isUsable_) return false;
  for (;;) {
    while (store_ && store_->MoveNext()) {
      key = store_->GetKey();
      if (key && !IsCertificate(*key)) return true;
      key.reset();
    }
    store_.Release();
    if (!MoveToNextFile()) return false;
    if (!store_) return true;
  }
}

bool IsCertificate(const SSH2::PublicKey& key) {
  return std::string_view(key.GetAlgorithmName()).ends_with(SSH2::kCertificateEnding);
}

static bool IsKeyFileName(const VUnicodeString& name) {
  return !name.IsEmpty() && name[0] != L'.' &&
         (name.Right(4).CompareNoCase(L".pub") == 0 || name.CompareNoCase(L"authorized_keys") == 0);
}

bool PublicKeyFolder::MoveToNextFile() {
  if (isFirstNext_) {
    isFirstNext_ = false;
    if (MoveTo(first_)) return true;
  }
  // His folder may have very many files.
  for (VUnicodeString name; !session_.IsEnding() && listing_.Next(name);) {
    if (IsKeyFileName(name) && name != first_ && MoveTo(name)) return true;
  }
  return false;
}

// False for a file that is passed over. One that can't be read gives no store, but an error.
bool PublicKeyFolder::MoveTo(const VUnicodeString& name) {
  const VUnicodeString path = VCombinePath(folder_, name);
  VFile file;
  struct stat status;
  VString contents;
  if (!OpenUserFile(place_.GetPath(name), file, status, place_.IsGuarded() ? O_NOFOLLOW : 0)) {
    error_.Reset(static_cast<uint32_t>(VGetLastError()));
  } else if (!S_ISREG(status.st_mode)) {
    return false;
  } else if (const Fault fault = FindFault(status); fault != Fault::None) {
    const uint32_t reason =
        fault == Fault::Writable ? msg::PublicKeyFileWritable : msg::PublicKeyFileOfStranger;
    Log(MakeSessionMessage(*user_, reason, folder_, name));
    return false;
  } else if (SSH2::ReadKeyFile(file, contents, error_)) {
    store_ = SSH2::ParseKeyFile(path.c_str(), contents, error_);
  }
  name_ = name;
  path_ = path;
  return true;
}

static bool HasKeys(IClientSession& session, const VUnicodeString& path, bool isCommon) {
  PublicKeyFolder folder(path, session, {.isCommon = isCommon});
  std::unique_ptr<SSH2::PublicKey> key;
  while (folder.Next(key)) {
    if (key) return true;
  }
  return false;
}

bool PublicKeyFolderHasKeys(IClientSession& session, const VUnicodeString& folder) {
  try {
    const Impersonator identity(*session.GetUser());
    return HasKeys(session, folder, /*isCommon=*/false);
  } catch (const std::system_error&) {  // the process can't work as the user
    return false;
  }
}

bool CommonPublicKeyFolderHasKeys(IClientSession& session) {
  const VUnicodeString folder = GetServerConfig()->CommonPublicKeyFolder;
  return !folder.IsEmpty() && VFileStatus(folder.c_str()).IsDirectory() &&
         HasKeys(session, folder, /*isCommon=*/true);
}

VUnicodeString GetKeyFileName(const SSH2::PublicKey& key) {
  VUnicodeString name(
      key.GetFingerprint(SSH2::FingerprintType::MD5, SSH2::FingerprintEncoding::Hexadecimal));
  name.Remove(L':');
  return name + L".pub";
}
