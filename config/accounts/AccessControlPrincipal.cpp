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

// A session shares the master's memory until it writes there. Each new reference to a string is
// written beside the text, so with long lists copies would cost every session megabytes.
template <class T>
static void Update(T& kept, const T& present) {
  if (!(kept == present)) kept = present;
}

static PrincipalLookup FindUser(const VString& name, const VString*& found) {
  const passwd* entry = Retry([&] { return getpwnam(name.c_str()); }, IsInterrupted);
  if (!entry) return Judge(errno);
  VString& known = knownUsers[name];
  Update(known, VString(entry->pw_name));
  found = &known;
  return PrincipalLookup::Found;
}

static PrincipalLookup FindGroup(const VString& name, const UnixGroup*& found) {
  const group* entry = Retry([&] { return getgrnam(name.c_str()); }, IsInterrupted);
  if (!entry) return Judge(errno);
  UnixGroup present = {.id = entry->gr_gid, .members = {}};
  for (char** member = entry->gr_mem; *member; ++member) present.members.emplace_back(*member);
  UnixGroup& known = knownGroups[name];
  Update(known, present);
  found = &known;
  return PrincipalLookup::Found;
}

const UserDatabaseEntity* FindInternalAccount(const VString& name, bool isGroup,
                                              const UserDatabaseFile* database) {
  const auto* const found = database ? database->GetEntity(VUnicodeString(name)) : nullptr;
  return found && found->IsUser() != isGroup ? found : nullptr;
}

static PrincipalLookup FindAccount(const VString& name, bool isGroup, bool isAsKnown,
                                   const VString*& user, const UnixGroup*& group) {
  const PrincipalLookup lookup = isGroup ? FindGroup(name, group) : FindUser(name, user);
  const bool isAnswered = lookup == PrincipalLookup::Found || lookup == PrincipalLookup::NotFound;
  if (isAnswered || !isAsKnown) return lookup;
  if (const auto known = knownUsers.find(name); !isGroup && known != knownUsers.end()) {
    user = &known->second;
  } else if (const auto known = knownGroups.find(name); isGroup && known != knownGroups.end()) {
    group = &known->second;
  } else {
    return lookup;
  }
  return PrincipalLookup::Found;
}

PrincipalLookup AccessControlPrincipal::Resolve(const VString& name, bool isGroup,
                                                const UserDatabaseFile* database,
                                                bool isRestriction) {
  static const AccessControlPrincipal kNobody;
  if (name == "*" && isGroup) return PrincipalLookup::Refused;
  const auto* const internal = FindInternalAccount(name, isGroup, database);
  const VString* account = &kNobody.account_;
  const UnixGroup* group = nullptr;
  if (name != "*" && (!internal || isRestriction)) {
    const PrincipalLookup lookup = FindAccount(name, isGroup, isRestriction, account, group);
    const bool isMissing =
        lookup == PrincipalLookup::NotFound || lookup == PrincipalLookup::Doubtful;
    if (lookup != PrincipalLookup::Found && !(internal && isMissing)) return lookup;
  }
  Update(isAllUsers_, name == "*");
  Update(identifier_, internal ? internal->GetSecurityIdentifier() : kNobody.identifier_);
  Update(account_, *account);
  Update(group_, group);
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
