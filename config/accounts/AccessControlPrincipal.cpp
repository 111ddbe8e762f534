#include "config/accounts/AccessControlPrincipal.h"

#include <grp.h>
#include <pwd.h>

#include <map>

#include "Library/VUtils/system/Retry.h"
#include "config/accounts/UserDatabaseFile.h"

// What the error says of a name that wasn't found; see getpwnam(3).
static PrincipalLookup Judge(int error) {
  if (error == 0 || error == ESRCH) return PrincipalLookup::NotFound;
  const bool isDoubtful = error == ENOENT || error == EBADF || error == EPERM;
  return isDoubtful ? PrincipalLookup::Doubtful : PrincipalLookup::SystemError;
}

static PrincipalLookup FindUser(const VString& name, uint32_t& id) {
  const passwd* entry = Retry([&] { return getpwnam(name.c_str()); }, IsInterrupted);
  return entry ? (id = entry->pw_uid, PrincipalLookup::Found) : Judge(errno);
}

// The groups that were ever found; sessions have those of the master.
static std::map<VString, uint32_t> knownGroups;

static PrincipalLookup FindGroup(const VString& name, uint32_t& id) {
  const group* entry = Retry([&] { return getgrnam(name.c_str()); }, IsInterrupted);
  return entry ? (id = knownGroups[name] = entry->gr_gid, PrincipalLookup::Found) : Judge(errno);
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

PrincipalLookup AccessControlPrincipal::ResolveGroup(const VString& name) {
  const PrincipalLookup lookup = Resolve(name, /*isGroup=*/true, nullptr);
  const auto known = knownGroups.find(name);
  const bool isAnswered = lookup == PrincipalLookup::Found || lookup == PrincipalLookup::NotFound;
  if (isAnswered || known == knownGroups.end()) return lookup;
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
