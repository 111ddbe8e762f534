#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "Library/VUtils/system/FileOwner.h"
#include "Library/VUtils/text/VBasicString.h"
#include "server/vfs/LocalAccess.h"

// Follows an absolute path name by name, as the kernel does, and stops at each symbolic link, so
// that somebody can judge it. Looks in the identity in force.
class PathWalk {
 public:
  // In a directory that `isShown` refuses, names look missing when they can't be followed, and so
  // does "..": only the text of a link that lies in such a directory leads on from there.
  using Rule = std::function<bool(const VString& directory)>;
  explicit PathWalk(const VString& path, Rule isShown = {});
  // As after a chroot(2): links with such a text begin in that directory, and «..» stays there.
  void SetTop(const VString& directory, Rule isText);

  // Goes on to the next link. False at the end of the path, or where it can't be followed.
  bool FindLink();
  VString GetLink() const;  // its own path
  uid_t GetLinkOwner() const { return FindOwner(link_); }
  void FollowLink();  // the one that was found
  void FollowAll();

  // Why the path ends early: ENOENT for a missing name.
  int GetError() const { return error_; }
  struct FollowedLink {
    uid_t owner;
    VString path;  // its own, without links on the way
  };
  const std::vector<FollowedLink>& GetFollowedLinks() const { return followed_; }
  bool WasLong() const { return names_ > 128; }  // links have led through so many names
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
  void PutBack(const std::string& name);  // or what stands for it, in its place
  bool IsShown(const std::string& folder) const;
  void Stop(const std::string& name, int error);

  const Rule isShown_;
  Rule beginsAtTop_;
  std::string folder_ = "/", rest_;
  std::string top_ = "/";
  bool mustBeFolder_ = false;  // the name that was taken: a "/" stands behind it
  std::string linkTarget_;
  struct stat link_ = {};
  std::vector<Held> held_;  // the folder, behind those above it; none where it has to be opened
  std::vector<FollowedLink> followed_;
  int names_ = 0, links_ = 0, error_ = 0;
  size_t restBehindHiddenLink_ = std::string::npos;  // the size of rest_ after such a text
};
