#include "server/users/PublicKeyFolder.h"

#include <fcntl.h>
#include <grp.h>
#include <pwd.h>

#include <cstdio>
#include <filesystem>
#include <memory>
#include <system_error>

#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/FileOwner.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/text/Encoding.h"
#include "server/interfaces/RunAs.h"
#include "server/users/UserFile.h"
#include "server/users/UserLog.h"
#include "server/users/UserMessages.h"
#include "ssh/keys/KeyFile.h"

PublicKeyFolder::PublicKeyFolder(const VUnicodeString& folder, IClientSession& session,
                                 const KeyFolderChecks& checks)
    : folder_(folder), user_(session.GetUser()), checks_(checks) {
  if (checks_.isCommon) place_.SetCommon(folder);
  const bool isFound = checks_.isCommon || place_.Find(folder, *user_);
  if (const int cause = isFound ? listing_.Open(place_.GetPath().c_str()) : VGetLastError()) {
    isUsable_ = false;
    hasRefused_ = cause != ENOENT;
    error_.Reset(cause);
    Log(MakeSessionMessage(*user_, msg::PublicKeyFolderNotUsable, folder, ErrorText{cause}));
  } else {
    isUsable_ = IsPathSafe(folder_);
    hasRefused_ = !isUsable_;
  }
}

// Whether the group is the primary one of another account in /etc/passwd. If the file can't be
// read, the answer is true.
static bool MayHaveOthersAsPrimary(gid_t group, const VString& user) {
  const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen("/etc/passwd", "re"), fclose);
  if (!file) return true;
  while (const passwd* const entry = fgetpwent(file.get())) {
    if (entry->pw_gid == group && user != entry->pw_name) return true;
  }
  return false;
}

static bool IsAloneInGroup(const IUser& user, gid_t id) {
  const group* const found = id == user.GetGid() ? getgrgid(id) : nullptr;
  const VString name(user.GetUserName());
  if (!found || name != found->gr_name) return false;
  char** member = found->gr_mem;
  while (*member && name == *member) ++member;
  return !*member && !MayHaveOthersAsPrimary(id, name);
}

// If the user is the group's only member, "writable by the group" means writable by the user alone.
static void DropOwnGroup(const IUser& user, struct stat& status) {
  const bool isOwn = status.st_mode & S_IWGRP && IsAloneInGroup(user, status.st_gid);
  if (isOwn) status.st_mode &= ~S_IWGRP;
}

bool PublicKeyFolder::IsPathSafe(const VUnicodeString& folder) const {
  if (!checks_.checksFolders) return true;
  const VFileStatus boundary(checks_.boundary.c_str());
  for (VUnicodeString path = folder; !path.IsEmpty(); path = VGetDirectoryPart(path)) {
    const struct stat status = VFileStatus(path.c_str()).GetStat();
    if (boundary.Exists() && IsSameFile(status, boundary.GetStat())) break;
    const Fault fault = MayBeOtherUsersLink(path) ? Fault::OfOtherUser : FindFault(status);
    if (fault == Fault::None) continue;
    const uint32_t reason =
        fault == Fault::Writable ? msg::PublicKeyFolderWritable : msg::PublicKeyFolderOfOtherUser;
    Log(VReportMessageParams(reason).With(folder_).With(path));
    return false;
  }
  return true;
}

// The folder of each link's target must be safe, too: another user who can write there could
// replace the target, also by another link.
bool PublicKeyFolder::FollowLinks(VUnicodeString& file) const {
  std::string native;
  if (!VFileNameToNative(file, native)) return false;
  std::filesystem::path path = native;
  std::error_code error;
  for (int links = 0; std::filesystem::is_symlink(path, error); ++links) {
    auto target = path.parent_path() / std::filesystem::read_symlink(path, error);
    if (!target.has_filename()) target = target.parent_path();  // the target ends in a slash
    const auto folder = std::filesystem::canonical(target.parent_path(), error);
    if (error || links == kMostLinks || !IsPathSafe(VFileNameFromNative(folder.c_str()))) {
      return false;
    }
    path = folder / target.filename();
  }
  file = VFileNameFromNative(path.c_str());
  return true;
}

PublicKeyFolder::Fault PublicKeyFolder::FindFault(struct stat status) const {
  if (!checks_.isCommon) DropOwnGroup(*user_, status);
  if (status.st_mode & (S_IWGRP | S_IWOTH)) return Fault::Writable;
  return IsOfOtherUser(status.st_uid) ? Fault::OfOtherUser : Fault::None;
}

bool PublicKeyFolder::IsOfOtherUser(uid_t owner) const {
  return !checks_.isCommon && owner != 0 && owner != user_->GetUid();
}

// Other users who can write to a folder can put a link there that leads to their own keys.
bool PublicKeyFolder::MayBeOtherUsersLink(const VUnicodeString& path) const {
  std::string native;
  struct stat status;
  const bool isLink = VFileNameToNative(path, native) && lstat(native.c_str(), &status) == 0 &&
                      S_ISLNK(status.st_mode);
  if (!isLink || checks_.isCommon) return false;
  struct stat folder = VFileStatus(VGetDirectoryPart(path).c_str()).GetStat();
  DropOwnGroup(*user_, folder);
  VUnicodeString target = path;
  return IsOfOtherUser(FindOwner(status)) || (folder.st_mode & (S_IWGRP | S_IWOTH)) ||
         !FollowLinks(target);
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
      hasRefused_ = true;  // a certificate, an unreadable line, or one with an unsupported option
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
  for (VUnicodeString name; listing_.Next(name);) {
    if (IsKeyFileName(name) && name != first_ && MoveTo(name)) return true;
  }
  return false;
}

// False if the file is skipped. For a file that can't be read, returns true with an error and
// without a store.
bool PublicKeyFolder::MoveTo(const VUnicodeString& name) {
  const VUnicodeString path = VCombinePath(folder_, name);
  VFile file;
  struct stat status;
  VString contents;
  VUnicodeString pathToOpen = place_.GetPath(name);
  const bool checksLinks = !place_.ForbidsLinks() && checks_.checksFolders;
  if (checksLinks && !FollowLinks(pathToOpen)) {
    hasRefused_ = true;
    return false;
  }
  // After FollowLinks, the path leads to the file itself. A link in its place would be new and
  // unchecked.
  const bool mayBeLink = !place_.ForbidsLinks() && !checksLinks;
  if (!OpenUserFile(pathToOpen, file, status, mayBeLink ? 0 : O_NOFOLLOW)) {
    error_.Reset(static_cast<uint32_t>(VGetLastError()));
  } else if (!S_ISREG(status.st_mode)) {
    return false;
  } else if (const Fault fault = FindFault(status); fault != Fault::None) {
    const uint32_t reason =
        fault == Fault::Writable ? msg::PublicKeyFileWritable : msg::PublicKeyFileOfOtherUser;
    Log(MakeSessionMessage(*user_, reason, folder_, name));
    // If a file was refused, the server saves no new key for the client. The file of BeginWith is
    // an exception: it has the new key's name, and SaveAuthenticatedKey replaces it.
    hasRefused_ |= name != first_;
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
