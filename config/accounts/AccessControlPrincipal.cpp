/*
 * Turns a name from an access list into what a user can be compared with: a flag for everybody, an
 * internal identifier, a Unix account name or a group id. Resolve sets these, asking the internal
 * database first and then, if needed, the system through FindUser or FindGroup. Matches and
 * MayMatch only read them. A failed system lookup leaves its errno as the last error, for the
 * caller's message.
 */
#include "config/accounts/AccessControlPrincipal.h"

#include <grp.h>
#include <pwd.h>

#include <set>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/Retry.h"
#include "config/accounts/AccountMessages.h"
#include "config/accounts/UserDatabaseFile.h"
#include "config/profile/ReadConfigFile.h"

// See getpwnam(3).
static bool IsNotFound(int error) {
  // Other errors, such as EIO or EMFILE, mean that the lookup itself failed and tells nothing
  // about the name.
  return error == 0 || error == ESRCH || error == ENOENT || error == EBADF || error == EPERM;
}

const UserDatabaseEntity* FindInternalAccount(const VString& name, bool isGroup,
                                              const UserDatabaseFile* database) {
  const auto* const found = database ? database->GetEntity(VUnicodeString(name)) : nullptr;
  // An entity of the other kind counts as none: a group "bob" doesn't answer for a user entry
  // "bob".
  return found && found->IsUser() != isGroup ? found : nullptr;
}

PrincipalLookup AccessControlPrincipal::FindUser(const VString& name) {
  if (isAccountFound_) return PrincipalLookup::Found;
  const passwd* const entry = Retry([&] { return getpwnam(name.c_str()); }, IsInterrupted);
  // Saved at once, as the string operations below may change errno.
  const int error = errno;
  // The system's own spelling is kept, because Matches compares names. Without an entry, the name
  // as written takes its place.
  account_ = entry ? VString(entry->pw_name) : name;
  isAccountFound_ = entry != nullptr;
  if (entry) return PrincipalLookup::Found;
  VSetLastError(error);
  return IsNotFound(error) ? PrincipalLookup::NotFound : PrincipalLookup::SystemError;
}

PrincipalLookup AccessControlPrincipal::FindGroup(const VString& name) {
  static std::set<VString> found;  // by this process, or by the master before the fork
  const group* const entry = Retry([&] { return getgrnam(name.c_str()); }, IsInterrupted);
  const int error = errno;
  if (entry) found.insert(name);
  // A directory service that is down answers ENOENT for every name. So if the group was found
  // before, it counts as out of reach, not as missing.
  const bool isMissing = IsNotFound(error) && (error == 0 || !found.contains(name));
  // Take ENOENT for a group. If this process never found it, it is missing and its id is cleared.
  // If it was found before, it is out of reach, and the id from the last successful lookup of this
  // principal stays in use.
  isGroupOutOfReach_ = !entry && !isMissing;
  if (entry || isMissing) group_ = entry ? std::optional(entry->gr_gid) : std::nullopt;
  if (entry) return PrincipalLookup::Found;
  VSetLastError(error);
  return isMissing ? PrincipalLookup::NotFound : PrincipalLookup::SystemError;
}

PrincipalLookup AccessControlPrincipal::Resolve(const VString& name, bool isGroup,
                                                const UserDatabaseFile* database,
                                                bool isForBothAccounts) {
  // Handled before any lookup, so "*" never names an account.
  if (name == "*") {
    if (isGroup) return PrincipalLookup::Refused;
    isAllUsers_ = true;
    return PrincipalLookup::Found;
  }
  const auto* const internal = FindInternalAccount(name, isGroup, database);
  identifier_ = internal ? internal->GetSecurityIdentifier() : VSecurityIdentifier();
  // An earlier call may have found a Unix account before the database had this name. Its name and
  // group id are cleared, so that Matches no longer goes by them.
  if (internal && !isForBothAccounts) {
    isAccountFound_ = false;
    account_.Empty();
    group_.reset();
    return PrincipalLookup::Found;
  }
  const PrincipalLookup lookup = isGroup ? FindGroup(name) : FindUser(name);
  // The internal account is enough for success, even if the system lacks the name or can't be
  // asked.
  return internal ? PrincipalLookup::Found : lookup;
}

bool AccessControlPrincipal::Matches(const IUserInfo& user) const {
  if (isAllUsers_ || (IsInternal() && user.MatchesIdentifier(identifier_))) return true;
  if (group_) return user.MatchesGroup(*group_);
  return !account_.IsEmpty() && user.MatchesUser(account_);
}

bool AccessControlPrincipal::MayMatch(const IUserInfo& user) const {
  return Matches(user) || (isGroupOutOfReach_ && !user.MatchesUser("root"));
}

void AccessControlPrincipal::WarnOfSpelling(const VString& name, const ConfigPlace& place) const {
  // If "Bob" was written and the system calls the account "bob", the two differ and the warning
  // names both.
  if (!isAccountFound_ || account_ == name) return;
  VReportMessageParams warning =
      place.Describe(VReportMessageParams(msg::OtherSpelling).With(name).With(account_));
  LogConfigWarning(warning);
}
