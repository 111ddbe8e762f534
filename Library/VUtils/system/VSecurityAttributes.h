#pragma once

#include <sys/types.h>

// Mode, owner and group of a new file or directory. Creation applies only the mode, under the
// process's umask; callers apply owner and group.
class VSecurityAttributes {
 public:
  static constexpr uid_t kKeepOwner = static_cast<uid_t>(-1);
  static constexpr gid_t kKeepGroup = static_cast<gid_t>(-1);

  VSecurityAttributes() = default;
  explicit VSecurityAttributes(mode_t mode) : mode_(mode) {}

  mode_t GetMode() const { return mode_; }
  void SetMode(mode_t mode) { mode_ = mode; }
  uid_t GetOwner() const { return owner_; }
  void SetOwner(uid_t owner) { owner_ = owner; }
  gid_t GetGroup() const { return group_; }
  void SetGroup(gid_t group) { group_ = group; }

 private:
  mode_t mode_ = 0666;
  uid_t owner_ = kKeepOwner;
  gid_t group_ = kKeepGroup;
};
