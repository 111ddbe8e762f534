#include "config/accounts/AccessControlPrincipal.h"

#include <grp.h>
#include <pwd.h>

#include "Library/VUtils/system/Retry.h"
#include "config/accounts/UserDatabaseFile.h"

// The system's answers for a name that it doesn't know; see getpwnam(3).
static bool MeansNotFound(int error) {
  return error == 0 || error == ENOENT || error == ESRCH || error == EBADF || error == EPERM;
}

static PrincipalLookup FindUnixId(const char* name, bool isGroup, uint32_t& id) {
  if (isGroup) {
    const group* entry = Retry([&] { return getgrnam(name); }, IsInterrupted);
    if (entry) return id = entry->gr_gid, PrincipalLookup::Found;
  } else {
    const passwd* entry = Retry([&] { return getpwnam(name); }, IsInterrupted);
    if (entry) return id = entry->pw_uid, PrincipalLookup::Found;
  }
  return MeansNotFound(errno) ? PrincipalLookup::NotFound : PrincipalLookup::SystemError;
}

PrincipalLookup AccessControlPrincipal::Resolve(const VString& name, bool isGroup,
                                                const UserDatabaseFile* database) {
  AccessControlPrincipal found;
  found.isGroup_ = isGroup;
  if (name == "*") {
    if (isGroup) return PrincipalLookup::Refused;
    found.isAllUsers_ = true;
  } else if (const auto* entity = database ? database->GetEntity(VUnicodeString(name)) : nullptr) {
    if (entity->IsUser() == isGroup) return PrincipalLookup::NotFound;
    found.identifier_ = entity->GetSecurityIdentifier();
  } else {
    const PrincipalLookup lookup = FindUnixId(name.c_str(), isGroup, found.id_);
    if (lookup != PrincipalLookup::Found) return lookup;
  }
  *this = found;
  return PrincipalLookup::Found;
}

bool AccessControlPrincipal::Matches(const IUserInfo& user) const {
  if (isAllUsers_) return true;
  if (!identifier_.IsAbsent()) return user.MatchesIdentifier(identifier_);
  return isGroup_ ? user.MatchesGroup(id_) : user.MatchesUser(id_);
}
