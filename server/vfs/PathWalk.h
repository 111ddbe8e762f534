#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "Library/VUtils/system/FileOwner.h"
#include "Library/VUtils/text/VBasicString.h"
#include "server/vfs/LocalAccess.h"

// Follows an absolute path name by name, as the kernel does, and stops at each symbolic link, so
// that the caller can judge it. It looks with the rights of the identity in force.
class PathWalk {
 public:
  // `isShown` tells which paths the user may know; the others are hidden. A hidden path that can't
  // be followed looks missing, whatever the reason. So does ".." in a hidden directory, as it would
  // tell the user that the directory exists. Only links that lie in hidden directories may use it.
  using Rule = std::function<bool(const VString& path)>;
  explicit PathWalk(const VString& path, Rule isShown = {});
  // Walks as after a chroot(2) to the directory: ".." doesn't leave it, and an absolute link begins
  // there if `beginsAtTop` accepts its text.
  void SetTop(const VString& directory, Rule beginsAtTop);

  // Goes on to the next link. False at the end of the path, or where it can't be followed.
  bool FindLink();
  // About the link that FindLink has found.
  VString GetLink() const;  // its own path
  uid_t GetLinkOwner() const { return FindOwner(link_); }
  void FollowLink();
  void FollowAll();

  // Why the walk has ended early: ENOENT for a missing name. 0 if it hasn't.
  int GetError() const { return error_; }
  struct FollowedLink {
    uid_t owner;
    VString path;  // the link's own path, without links on the way
  };
  const std::vector<FollowedLink>& GetFollowedLinks() const { return followed_; }
  // The directory that was reached, without links, in the system's encoding. It ends in "/".
  const std::string& GetFolder() const { return folder_; }
  // Where the path leads. What couldn't be followed stays as it is.
  VString GetPath() const;
  bool IsLastNameMissing() const;

 private:
  using Held = std::unique_ptr<HeldFile>;

  std::string TakeName();
  Held Open(const std::string& name);
  void GoUp();
  void GoDown(const std::string& name, Held opened);
  // Puts the name that was taken, or the text of the link with that name, before the rest.
  void PutBack(const std::string& name);
  bool IsShown(const std::string& path) const;
  void Stop(const std::string& name, int error);

  const Rule isShown_;
  Rule beginsAtTop_;
  std::string folder_ = "/", rest_;
  std::string top_ = "/";
  bool mustBeFolder_ = false;  // a "/" stands behind the name that was taken
  std::string linkTarget_;
  struct stat link_ = {};
  Held held_;  // the folder that was reached, if it is open
  std::vector<FollowedLink> followed_;
  int links_ = 0, error_ = 0;
  // As long as rest_ is longer than this, it begins with text from a link in a hidden directory.
  size_t restBehindHiddenLink_ = std::string::npos;
};
