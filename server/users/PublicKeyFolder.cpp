#include "server/users/PublicKeyFolder.h"

#include <system_error>

#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "server/interfaces/RunAs.h"
#include "server/users/UserLog.h"
#include "server/users/UserMessages.h"

PublicKeyFolder::PublicKeyFolder(const VUnicodeString& folder, IClientSession& session,
                                 const KeyFolderChecks& checks)
    : folder_(folder), user_(session.GetUser()) {
  if (const int cause = listing_.Open(folder.c_str())) {
    isUsable_ = false;
    error_.Reset(cause);
    Log(MakeUserMessage(*user_, msg::PublicKeyFolderNotUsable, folder, ErrorText{cause}));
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
    if (IsSafe(VFileStatus(path.c_str()))) continue;
    isUsable_ = false;
    return Log(VReportMessageParams(msg::PublicKeyFolderWritable).With(folder_).With(path));
  }
}

// What can't be examined can't be read either, and reading it gives the reason.
bool PublicKeyFolder::IsSafe(const VFileStatus& status) const {
  const uid_t owner = status.GetStat().st_uid;
  return (status.GetStat().st_mode & (S_IWGRP | S_IWOTH)) == 0 &&
         (owner == 0 || owner == user_->GetUid());
}

void PublicKeyFolder::Log(const VReportMessageParams& message) const {
  LogForUser(*user_, user_->GetDisplayName(), topic::kAuthentication, message);
}

void PublicKeyFolder::BeginWith(const VUnicodeString& name) {
  first_ = name;
  isFirstNext_ = VFileStatus(VCombinePath(folder_, name).c_str()).Exists();
}

bool PublicKeyFolder::Next(std::unique_ptr<SSH2::PublicKey>& key) {
  key.reset();
  error_.Reset(0);
  if (!isUsable_) return false;
  for (;;) {
    while (store_ && store_->MoveNext()) {
      key = store_->GetKey();
      if (key) return true;
    }
    store_.Release();
    if (!MoveToNextFile()) return false;
    store_ = SSH2::OpenKeyStore(path_.c_str(), error_);
    if (!store_) return true;
  }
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
  for (VUnicodeString name; listing_.Next(name);) {
    if (IsKeyFileName(name) && name != first_ && MoveTo(name)) return true;
  }
  return false;
}

bool PublicKeyFolder::MoveTo(const VUnicodeString& name) {
  const VUnicodeString path = VCombinePath(folder_, name);
  const VFileStatus status(path.c_str());
  // Opening a pipe would wait for its other end.
  if (status.Exists() && !status.IsRegularFile()) return false;
  if (!IsSafe(status)) {
    Log(MakeUserMessage(*user_, msg::PublicKeyFileWritable, folder_, name));
    return false;
  }
  name_ = name;
  path_ = path;
  return true;
}

static bool HasKeys(IClientSession& session, const VUnicodeString& path) {
  PublicKeyFolder folder(path, session);
  std::unique_ptr<SSH2::PublicKey> key;
  while (folder.Next(key)) {
    if (key) return true;
  }
  return false;
}

bool PublicKeyFolderHasKeys(IClientSession& session, const VUnicodeString& folder) {
  try {
    const Impersonator identity(*session.GetUser());
    return HasKeys(session, folder);
  } catch (const std::system_error&) {  // the process can't work as the user
    return false;
  }
}

bool CommonPublicKeyFolderHasKeys(IClientSession& session) {
  const VUnicodeString folder = GetServerConfig()->CommonPublicKeyFolder;
  return !folder.IsEmpty() && VFileStatus(folder.c_str()).IsDirectory() && HasKeys(session, folder);
}

VUnicodeString GetKeyFileName(const SSH2::PublicKey& key) {
  VUnicodeString name(
      key.GetFingerprint(SSH2::FingerprintType::MD5, SSH2::FingerprintEncoding::Hexadecimal));
  name.Remove(L':');
  return name + L".pub";
}
