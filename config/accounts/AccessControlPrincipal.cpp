#include "config/accounts/AccessControlPrincipal.h"

#include <grp.h>
#include <pwd.h>

#include <algorithm>
#include <map>

#include "Library/VUtils/system/Retry.h"
#include "config/accounts/UserDatabaseFile.h"

// What the error says of a name that wasn't found; see getpwnam(3).
static PrincipalLookup Judge(int error) {
  if (error == 0 || error == ESRCH) return PrincipalLookup::NotFound;
  const bool isDoubtful = error == ENOENT || error == EBADF || error == EPERM;
  return isDoubtful ? PrincipalLookup::Doubtful : PrincipalLookup::SystemError;
}

// Those that were ever found; sessions have those of the master.
static std::map<VString, VString> knownUsers;
static std::map<VString, UnixGroup> knownGroups;

static PrincipalLookup FindUser(const VString& name, VString& account) {
  const passwd* entry = Retry([&] { return getpwnam(name.c_str()); }, IsInterrupted);
  return entry ? (account = knownUsers[name] = entry->pw_name, PrincipalLookup::Found)
               : Judge(errno);
}

static PrincipalLookup FindGroup(const VString& name, const UnixGroup*& found) {
  const group* entry = Retry([&] { return getgrnam(name.c_str()); }, IsInterrupted);
  if (!entry) return Judge(errno);
  UnixGroup& known = knownGroups[name];
  known = {.id = entry->gr_gid, .members = {}};
  for (char** member = entry->gr_mem; *member; ++member) known.members.emplace_back(*member);
  found = &known;
  return PrincipalLookup::Found;
}

const UserDatabaseEntity* FindInternalAccount(const VString& name, bool isGroup,
                                              const UserDatabaseFile* database) {
  const auto* const found = database ? database->GetEntity(VUnicodeString(name)) : nullptr;
  return found && found->IsUser() != isGroup ? found : nullptr;
}

PrincipalLookup AccessControlPrincipal::FindAccount(const VString& name, bool isGroup,
                                                    bool isAsKnown) {
  const PrincipalLookup lookup = isGroup ? FindGroup(name, group_) : FindUser(name, account_);
  const bool isAnswered = lookup == PrincipalLookup::Found || lookup == PrincipalLookup::NotFound;
  if (isAnswered || !isAsKnown) return lookup;
  if (const auto user = knownUsers.find(name); !isGroup && user != knownUsers.end()) {
    account_ = user->second;
  } else if (const auto group = knownGroups.find(name); isGroup && group != knownGroups.end()) {
    group_ = &group->second;
  } else {
    return lookup;
  }
  return PrincipalLookup::Found;
}

PrincipalLookup AccessControlPrincipal::Resolve(const VString& name, bool isGroup,
                                                const UserDatabaseFile* database,
                                                bool isRestriction) {
  AccessControlPrincipal found;
  if (name == "*" && isGroup) return PrincipalLookup::Refused;
  const auto* const internal = FindInternalAccount(name, isGroup, database);
  if (internal) found.identifier_ = internal->GetSecurityIdentifier();
  if (name == "*") {
    found.isAllUsers_ = true;
  } else if (!internal || isRestriction) {
    const PrincipalLookup lookup = found.FindAccount(name, isGroup, isRestriction);
    const bool isMissing =
        lookup == PrincipalLookup::NotFound || lookup == PrincipalLookup::Doubtful;
    if (lookup != PrincipalLookup::Found && !(internal && isMissing)) return lookup;
  }
  *this = found;
  return PrincipalLookup::Found;
}

bool AccessControlPrincipal::Matches(const IUserInfo& user) const {
  if (isAllUsers_ || (IsInternal() && user.MatchesIdentifier(identifier_))) return true;
  if (group_) return user.MatchesGroup(group_->id);
  return !account_.IsEmpty() && user.MatchesUser(account_);
}

bool AccessControlPrincipal::MayMatch(const IUserInfo& user) const {
  const auto isHe = [&](const VString& member) { return user.MatchesUser(member); };
  return Matches(user) || (group_ && std::ranges::any_of(group_->members, isHe));
}
