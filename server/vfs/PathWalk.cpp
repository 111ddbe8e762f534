#include "server/vfs/PathWalk.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/FileOperations.h"
#include "server/vfs/LocalAccess.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/SystemPath.h"

PathWalk::PathWalk(const VString& path, Rule isShown) : isShown_(std::move(isShown)) {
  if (!ToSystemPath(path, rest_)) error_ = VGetLastError();
}

void PathWalk::SetTop(const VString& directory, Rule beginsAtTop) {
  beginsAtTop_ = std::move(beginsAtTop);
  if (!ToSystemPath(directory, top_)) error_ = VGetLastError();
  if (!top_.ends_with('/')) top_ += '/';
}

std::string PathWalk::TakeName() {
  const std::string name = rest_.substr(0, rest_.find('/'));
  mustBeFolder_ = name.size() < rest_.size();
  rest_.erase(0, name.size() + 1);
  return name;
}

void PathWalk::PutBack(const std::string& name) {
  rest_ = name + (mustBeFolder_ ? "/" : "") + rest_;
}

bool PathWalk::IsShown(const std::string& path) const {
  return !isShown_ || isShown_(FromSystemPath(path));
}

// A hidden name that can't be followed looks missing, whatever the reason.
void PathWalk::Stop(const std::string& name, int error) {
  error_ = IsShown(folder_ + name) ? error : ENOENT;
  PutBack(name);
}

// Opens the name in the folder that was reached, as opening the whole path each time would take
// long in deep trees. The name is opened as a directory first, which mounts what is mounted on
// demand.
PathWalk::Held PathWalk::Open(const std::string& name) {
  if (!held_) {
    auto folder = std::make_unique<HeldFile>(FromSystemPath(folder_), Links::Refuse, O_DIRECTORY);
    if (!*folder) return folder;
    held_ = std::move(folder);
  }
  auto opened = std::make_unique<HeldFile>(*held_, name, O_DIRECTORY);
  if (*opened || (errno != ENOTDIR && errno != ELOOP)) return opened;
  return std::make_unique<HeldFile>(*held_, name);
}

// The system's own ".." would lead to wherever another process has moved the folder meanwhile.
void PathWalk::GoUp() {
  if (folder_ == "/" || folder_ == top_) return;
  folder_.erase(folder_.rfind('/', folder_.size() - 2) + 1);
  held_.reset();
}

void PathWalk::GoDown(const std::string& name, Held opened) {
  folder_ += name + "/";
  held_ = std::move(opened);
}

bool PathWalk::FindLink() {
  while (error_ == 0 && !rest_.empty()) {
    const bool isFromHiddenLink = rest_.size() > restBehindHiddenLink_;
    const std::string name = TakeName();
    if (name.empty() || name == ".") continue;
    if (name == "..") {
      if (!isFromHiddenLink && !IsShown(folder_)) {
        Stop(name, ENOENT);
        return false;
      }
      GoUp();
      continue;
    }

    // A link is held open, so that its owner and its text belong to the same link.
    auto opened = Open(name);
    const HeldFile& file = *opened;
    if (!file) {
      Stop(name, errno);
      return false;
    }
    link_ = file.GetStatus();
    char target[PATH_MAX];
    const bool isLink = S_ISLNK(link_.st_mode);
    const ssize_t length = isLink ? readlinkat(file.GetDescriptor(), "", target, sizeof target) : 0;
    if (length > 0) {
      linkTarget_.assign(target, static_cast<size_t>(length));
      PutBack(name);
      return true;
    }
    if (mustBeFolder_ && !S_ISDIR(link_.st_mode)) {
      Stop(name, ENOTDIR);
      return false;
    }
    GoDown(name, std::move(opened));
  }
  return false;
}

void PathWalk::FollowLink() {
  followed_.push_back({GetLinkOwner(), GetLink()});
  const std::string name = TakeName();
  if (++links_ > kMostLinks) return Stop(name, ELOOP);
  restBehindHiddenLink_ =
      IsShown(folder_) ? std::string::npos : std::min(restBehindHiddenLink_, rest_.size());
  PutBack(linkTarget_);
  const bool beginsAtTop = beginsAtTop_ && beginsAtTop_(FromSystemPath(linkTarget_));
  if (linkTarget_[0] != '/') return;
  folder_ = beginsAtTop ? top_ : "/";
  held_.reset();
}

void PathWalk::FollowAll() {
  while (FindLink()) FollowLink();
}

VString PathWalk::GetLink() const {
  return FromSystemPath(folder_ + rest_.substr(0, rest_.find('/')));
}

VString PathWalk::GetPath() const {
  VString path = NormalizePath(FromSystemPath(folder_ + rest_));
  DropLastSlash(path);
  return path;
}

bool PathWalk::IsLastNameMissing() const {
  return error_ == ENOENT && rest_.find_first_not_of('/', rest_.find('/')) == std::string::npos;
}
