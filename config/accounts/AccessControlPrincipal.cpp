#include "config/accounts/AccessControlPrincipal.h"

#include <grp.h>
#include <pwd.h>

#include <algorithm>
#include <map>

#include "Library/VUtils/system/Retry.h"
#include "config/accounts/KnownMembers.h"
#include "config/accounts/UserDatabaseFile.h"

// What the error says of a name that wasn't found; see getpwnam(3).
static PrincipalLookup Judge(int error) {
  if (error == 0 || error == ESRCH) return PrincipalLookup::NotFound;
  const bool isDoubtful = error == ENOENT || error == EBADF || error == EPERM;
  return isDoubtful ? PrincipalLookup::Doubtful : PrincipalLookup::SystemError;
}

static bool IsAnswer(PrincipalLookup lookup) {
  return lookup == PrincipalLookup::Found || lookup == PrincipalLookup::NotFound;
}

// Those that were ever found; sessions have those of the master.
static std::map<VString, VString> knownUsers;
static std::map<VString, ListedGroup> knownGroups;

static PrincipalLookup FindUser(const VString& name, bool isRestriction, VString& account) {
  const passwd* entry = Retry([&] { return getpwnam(name.c_str()); }, IsInterrupted);
  const PrincipalLookup lookup = entry ? PrincipalLookup::Found : Judge(errno);
  if (entry) knownUsers[name] = entry->pw_name;
  const auto known = knownUsers.find(name);
  const bool isKept = isRestriction && !IsAnswer(lookup) && known != knownUsers.end();
  if (!entry && !isKept) return lookup;
  account = known->second;
  return PrincipalLookup::Found;
}

static PrincipalLookup FindGroup(const VString& name, bool isRestriction,
                                 const AccessControlPrincipal::KnownGroup*& found) {
  const group* entry = Retry([&] { return getgrnam(name.c_str()); }, IsInterrupted);
  const PrincipalLookup lookup = entry ? PrincipalLookup::Found : Judge(errno);
  const auto known = knownGroups.try_emplace(name).first;
  found = &*known;
  ListedGroup& group = known->second;
  group.isAnswered = IsAnswer(lookup);
  if (!group.isAnswered) {
    return isRestriction && group.id != ListedGroup::kNone ? PrincipalLookup::Found : lookup;
  }
  group.id = entry ? entry->gr_gid : ListedGroup::kNone;
  group.members.clear();
  for (char** member = entry ? entry->gr_mem : nullptr; member && *member; ++member) {
    group.members.emplace_back(*member);
  }
  return lookup;
}

const UserDatabaseEntity* FindInternalAccount(const VString& name, bool isGroup,
                                              const UserDatabaseFile* database) {
  const auto* const found = database ? database->GetEntity(VUnicodeString(name)) : nullptr;
  return found && found->IsUser() != isGroup ? found : nullptr;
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
    const PrincipalLookup lookup = isGroup ? FindGroup(name, isRestriction, found.group_)
                                           : FindUser(name, isRestriction, found.account_);
    const bool isDoubtful = lookup == PrincipalLookup::Doubtful;
    const bool isMissing = isDoubtful || lookup == PrincipalLookup::NotFound;
    if (lookup != PrincipalLookup::Found && !(internal && isMissing)) {
      if (isDoubtful && isRestriction) *this = found;
      return lookup;
    }
  }
  *this = found;
  return PrincipalLookup::Found;
}

bool AccessControlPrincipal::Matches(const IUserInfo& user) const {
  if (isAllUsers_ || (IsInternal() && user.MatchesIdentifier(identifier_))) return true;
  if (group_) return user.MatchesGroup(group_->second.id);
  return !account_.IsEmpty() && user.GetAccount() == account_;
}

static bool HasMember(const ListedGroup& group, const VString& account) {
  return std::ranges::find(group.members, account) != group.members.end();
}

bool AccessControlPrincipal::MayMatch(const IUserInfo& user, bool countsListed) const {
  if (Matches(user)) return true;
  if (!group_) return false;
  const auto& [name, group] = *group_;
  const bool isListed = HasMember(group, user.GetAccount());
  if (group.isAnswered && (!isListed || countsListed)) return isListed;
  return known_members::Find(name, user.GetAccount()).value_or(isListed && countsListed);
}

void AccessControlPrincipal::RememberGroups(const IUserInfo& user) {
  const VString account = user.GetAccount();
  for (const auto& [name, group] : knownGroups) {
    const bool isMember = user.MatchesGroup(group.id);
    const bool isCertain = group.isAnswered && isMember == HasMember(group, account);
    if (isMember || isCertain) known_members::Note(name, account, isMember);
  }
}
