#include "config/accounts/AccessControlPrincipal.h"

#include <grp.h>
#include <pwd.h>

#include <map>

#include "Library/VUtils/system/Retry.h"
#include "config/accounts/UserDatabaseFile.h"

// The system's answers for a name that it doesn't know; see getpwnam(3).
static bool MeansNotFound(int error) {
  return error == 0 || error == ENOENT || error == ESRCH || error == EBADF || error == EPERM;
}

static PrincipalLookup FindUser(const VString& name, uint32_t& id) {
  const passwd* entry = Retry([&] { return getpwnam(name.c_str()); }, IsInterrupted);
  if (entry) return id = entry->pw_uid, PrincipalLookup::Found;
  return MeansNotFound(errno) ? PrincipalLookup::NotFound : PrincipalLookup::SystemError;
}

// The groups that were ever found; sessions have those of the master.
static std::map<VString, uint32_t> knownGroups;

static PrincipalLookup FindGroup(const VString& name, uint32_t& id) {
  const group* entry = Retry([&] { return getgrnam(name.c_str()); }, IsInterrupted);
  if (entry) return id = knownGroups[name] = entry->gr_gid, PrincipalLookup::Found;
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
    const PrincipalLookup lookup = isGroup ? FindGroup(name, found.id_) : FindUser(name, found.id_);
    if (lookup != PrincipalLookup::Found) return lookup;
  }
  *this = found;
  return PrincipalLookup::Found;
}

PrincipalLookup AccessControlPrincipal::ResolveKnownGroup(const VString& name) {
  const auto known = knownGroups.find(name);
  if (known == knownGroups.end()) return Resolve(name, /*isGroup=*/true, nullptr);
  *this = AccessControlPrincipal();
  isGroup_ = true;
  id_ = known->second;
  return PrincipalLookup::Found;
}

bool AccessControlPrincipal::Matches(const IUserInfo& user) const {
  if (isAllUsers_) return true;
  if (!identifier_.IsAbsent()) return user.MatchesIdentifier(identifier_);
  return isGroup_ ? user.MatchesGroup(id_) : user.MatchesUser(id_);
}
