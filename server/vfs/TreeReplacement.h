#pragma once

#include "server/vfs/PlaceRule.h"
#include "server/vfs/VirtualFileSystem.h"

// A local directory takes the name of another one, which is deleted with all that it holds.
class VirtualFileSystem::TreeReplacement {
 public:
  // What isn't deleted with a tree that a copy replaces: the source, what has changed since the
  // copy began, and another tree that has taken the name since.
  struct Spared {
    const struct stat& source;
    const HeldFile& replaced;  // may be deleted: the tree that had the name when the copy began
    const timespec& since;
    bool mustBeEmpty;
  };
  // `to` and `spared` must outlive it.
  TreeReplacement(const VirtualFileSystem& files, const RealPath& to, PlaceRule isAllowed = {},
                  const Spared* spared = nullptr)
      : files_(files), to_(to), isAllowed_(std::move(isAllowed)), spared_(spared) {}

  // Fails where the old tree holds what this user can't delete: it would be left under a name that
  // nobody knows.
  Status Check() const { return Check(to_.GetTarget()); }
  Status ReplaceEmpty(const VString& source) const;  // replaces nothing but an empty folder
  Status Replace(const VString& source) const;

 private:
  Status Check(const VString& old) const;
  void Clear(const VString& aside) const;
  void LogWhatIsLeft(const VString& aside, const Status& cleared) const;

  const VirtualFileSystem& files_;
  const RealPath& to_;
  const PlaceRule isAllowed_;
  const Spared* const spared_;
};
