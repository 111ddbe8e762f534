#pragma once

#include <sys/types.h>

#include "Library/VUtils/text/VBasicString.h"

class VSecurityIdentifier;

// What access lists ask about a user.
class IUserInfo {
 public:
  virtual ~IUserInfo() = default;
  virtual bool MatchesUser(const VString& account) const = 0;
  virtual bool MatchesGroup(gid_t gid) const = 0;  // the primary or a supplementary group
  // The identifier of the user, or of one of the user's groups, in the internal database.
  virtual bool MatchesIdentifier(const VSecurityIdentifier& identifier) const = 0;
};
