/*
 * Holds users and groups by value in one map under their lower-cased names, and answers look-ups,
 * changes and memberships from it. A change is made on a copy, checked, and stored with Enter, so
 * a refused one leaves the map as it was. Memberships are kept only in the users, as identifiers
 * of groups: renaming a group touches no user, while deleting it has to visit them all. Enter and
 * RemoveUnknownGroups leave isModified_ alone, and the public functions set it. GetAllUsersGroup
 * relies on the built-in group being in the map, so the constructor and Clear both enter it.
 */
#include "config/accounts/UserDatabase.h"

#include <algorithm>
#include <set>

#include "CommonCrypto/AccountNames.h"
#include "Library/VUtils/text/StringHash.h"
#include "Library/VUtils/text/Tokenize.h"
#include "config/accounts/AccountMessages.h"

static constexpr const wchar_t* kAllUsersGroupName = L"ALL_INTERNAL_USERS";
// Enter takes hashes modulo this number, so buckets run from 0 to 24. Another value would change
// the order of the lines in written files.
static constexpr uint32_t kBuckets = 25;

// Every access to entries_ by name needs this key: «Bob» and «BOB» both become «bob». The entity
// itself keeps the spelling it was given.
static VUnicodeString ToKey(const VUnicodeString& name) {
  VUnicodeString key = name;
  key.MakeLower();
  return key;
}

// The lambda names its return type because it would otherwise return a copy, and the reference
// handed out here would dangle. The result points into the argument, which must outlive it.
static const UserDatabaseEntity& AsEntity(const auto& userOrGroup) {
  return std::visit(
      [](const UserDatabaseEntity& entity) -> const UserDatabaseEntity& { return entity; },
      userOrGroup);
}

// `word` is itself the number of a message, whose text («user», say) becomes the insert.
static void ReportMissing(IReportMessageParams* error, uint32_t word) {
  if (!error) return;
  error->Reset(msg::EntityMissing);
  error->AddInsert(VReportMessageParams(word).GetSingleLineTextTrimmed());
}

static UserDatabaseGroup MakeAllUsersGroup() {
  VReportMessageParams ignored;
  UserDatabaseGroup group;
  group.SetName(kAllUsersGroupName, ignored);
  group.SetDescription(L"All Tervox database users", ignored);
  // A fixed identifier, not one from newIdentifier_, so that users' memberships still match after
  // Clear has made the group anew.
  group.SetSecurityIdentifier(
      VSecurityIdentifier::FromGuid({0x7c, 0x54, 0x12, 0x3b, 0x56, 0x48, 0x44, 0x73, 0xb7, 0xe5,
                                     0xbf, 0x98, 0x62, 0x03, 0x02, 0xdd}));
  return group;
}

UserDatabase::UserDatabase(std::function<VSecurityIdentifier()> newIdentifier)
    : newIdentifier_(std::move(newIdentifier)) {
  Enter(MakeAllUsersGroup());
}

// ---- Looking up ----

template <class T>
const T* UserDatabase::Find(const VUnicodeString& name, uint32_t word,
                            IReportMessageParams* error) const {
  // An entity of the other kind counts as missing: GetUser with the name of a group gives null and
  // the same report as an unknown name.
  const auto found = entries_.find(ToKey(name));
  const T* entity = found == entries_.end() ? nullptr : std::get_if<T>(&found->second.entity);
  if (!entity) ReportMissing(error, word);
  return entity;
}

const UserDatabaseEntity* UserDatabase::GetEntity(const VUnicodeString& name,
                                                  IReportMessageParams* error) const {
  const auto found = entries_.find(ToKey(name));
  if (found != entries_.end()) return &AsEntity(found->second.entity);
  ReportMissing(error, msg::EntityWord);
  return nullptr;
}

const UserDatabaseUser* UserDatabase::GetUser(const VUnicodeString& name,
                                              IReportMessageParams* error) const {
  return Find<UserDatabaseUser>(name, msg::UserWord, error);
}

const UserDatabaseGroup* UserDatabase::GetGroup(const VUnicodeString& name,
                                                IReportMessageParams* error) const {
  return Find<UserDatabaseGroup>(name, msg::GroupWord, error);
}

// The caller must have checked that `name` is a user: at() throws for an unknown name, std::get
// for a group. Don't rename through this reference, as the key in entries_ would stay the old one.
UserDatabaseUser& UserDatabase::GetEditableUser(const VUnicodeString& name) {
  return std::get<UserDatabaseUser>(entries_.at(ToKey(name)).entity);
}

// Sorts by Place, first by bucket and then by sequence. No two entries share a sequence, so none
// displaces another in `ordered`.
std::vector<const UserDatabaseEntity*> UserDatabase::GetEntities() const {
  std::map<Place, const UserDatabaseEntity*> ordered;
  for (const auto& [key, entry] : entries_) ordered[entry.place] = &AsEntity(entry.entity);

  std::vector<const UserDatabaseEntity*> entities;
  for (const auto& [place, entity] : ordered) entities.push_back(entity);
  return entities;
}

// The built-in group is in the map even when nobody was added, so entries_.empty() wouldn't answer
// this.
bool UserDatabase::HasUsers() const {
  return std::ranges::any_of(
      entries_, [](const auto& item) { return AsEntity(item.second.entity).IsUser(); });
}

bool UserDatabase::CheckPassword(const VUnicodeString& name, const VUnicodeString& password) const {
  const UserDatabaseUser* user = GetUser(name);
  return user && user->VerifyPassword(password);
}

// The look-up can't fail: DeleteGroup and UpdateGroup refuse this group, and IsFree refuses its
// name for others.
const UserDatabaseGroup& UserDatabase::GetAllUsersGroup() const {
  return *GetGroup(kAllUsersGroupName);
}

bool UserDatabase::IsAllUsersGroupName(const VUnicodeString& name) {
  return name.CompareNoCase(kAllUsersGroupName) == 0;
}

// On success `domain` gets the exact spelling of kDomain, whatever case it came in. On failure it
// is left as it was.
bool UserDatabase::IsInternalAccount(const VUnicodeString& name, VUnicodeString& domain,
                                     bool usersOnly) const {
  if (!domain.IsEmpty() && domain.CompareNoCase(kDomain) != 0) return false;
  const UserDatabaseEntity* entity = GetEntity(name);
  if (!entity || (usersOnly && !entity->IsUser())) return false;
  domain = kDomain;
  return true;
}

// Searches in the order of the file, so if two entities have the same identifier, the one written
// first gives the name.
VUnicodeString UserDatabase::NameFromSecurityIdentifier(const VSecurityIdentifier& identifier,
                                                        bool qualified) const {
  for (const UserDatabaseEntity* entity : GetEntities()) {
    if (entity->GetSecurityIdentifier() != identifier) continue;
    return qualified ? JoinAccountName(kDomain, entity->GetName()) : entity->GetName();
  }
  return {};
}

VSecurityIdentifier UserDatabase::SecurityIdentifierFromName(const VUnicodeString& name) const {
  VUnicodeString domain, account;
  SplitAccountName(name, domain, account);
  if (!IsInternalAccount(account, domain, false)) return {};
  // Can't be null, as IsInternalAccount has just found the account. It was asked with usersOnly
  // false, so groups are found too.
  return GetEntity(account)->GetSecurityIdentifier();
}

// ---- Changing ----

void UserDatabase::Enter(const Entity& entity) {
  const VUnicodeString key = ToKey(AsEntity(entity).GetName());
  const auto [at, isNew] = entries_.try_emplace(key);
  // The sequence counts down, so that later entries sort first: if the second and third entries
  // both fall into bucket 4, they get {4, -2} and {4, -3}, and the third is written before the
  // second. An entity that replaces one of the same key keeps the old place.
  if (isNew) at->second.place = {static_cast<uint32_t>(VHashString(key)) % kBuckets, -++entered_};
  at->second.entity = entity;
}

bool UserDatabase::IsFree(const VUnicodeString& name, IReportMessageParams& error) const {
  if (!EntityExists(name)) return true;
  error.Reset(msg::EntityExists);
  error.AddInsert(name.c_str());
  return false;
}

// The identifier in `user` is ignored. The name is checked first, so a refused user uses up no new
// identifier.
bool UserDatabase::AddUser(const UserDatabaseUser& user, IReportMessageParams& error) {
  if (!IsFree(user.GetName(), error)) return false;
  UserDatabaseUser added = user;
  added.SetSecurityIdentifier(newIdentifier_());
  // Membership in the built-in group is stored like any other, so IsMemberOf needs no special
  // case.
  added.AddGroup(GetAllUsersGroup().GetSecurityIdentifier());
  Enter(added);
  isModified_ = true;
  return true;
}

bool UserDatabase::AddGroup(const UserDatabaseGroup& group, IReportMessageParams& error) {
  if (!IsFree(group.GetName(), error)) return false;
  UserDatabaseGroup added = group;
  added.SetSecurityIdentifier(newIdentifier_());
  Enter(added);
  isModified_ = true;
  return true;
}

// Starts from a copy of the old user, which brings identifier and groups along. The hash is taken
// as it is, so `values` must carry the old one if the password is to stay. The chain stops at the
// first refusal, before the map is touched.
bool UserDatabase::UpdateUser(const VUnicodeString& oldName, const UserDatabaseUser& values,
                              IReportMessageParams& error) {
  const UserDatabaseUser* old = GetUser(oldName, &error);
  if (!old) return false;
  UserDatabaseUser updated = *old;
  updated.SetPasswordHash(values.GetPasswordHash());
  // The name or text may be an unchanged one from an older file.
  return updated.SetName(values.GetName(), error, TextRules::Existing) &&
         updated.SetFullName(values.GetFullName(), error, TextRules::Existing) &&
         Update(oldName, updated, error);
}

bool UserDatabase::UpdateGroup(const VUnicodeString& oldName, const UserDatabaseGroup& values,
                               IReportMessageParams& error) {
  const UserDatabaseGroup* old = GetGroup(oldName, &error);
  // For the built-in group, `error` stays as the caller passed it.
  if (!old || IsAllUsersGroupName(oldName)) return false;
  UserDatabaseGroup updated = *old;
  return updated.SetName(values.GetName(), error, TextRules::Existing) &&
         updated.SetDescription(values.GetDescription(), error, TextRules::Existing) &&
         Update(oldName, updated, error);
}

bool UserDatabase::Update(const VUnicodeString& oldName, const Entity& updated,
                          IReportMessageParams& error) {
  const VUnicodeString& name = AsEntity(updated).GetName();
  const VUnicodeString oldKey = ToKey(oldName);
  // A change of case alone, «bob» to «Bob», keeps the key. IsFree would then find the entity
  // itself and refuse, so it isn't asked.
  if (ToKey(name) != oldKey && !IsFree(name, error)) return false;
  if (name != oldName) entries_.erase(oldKey);  // a new name also gives a new Place
  Enter(updated);
  isModified_ = true;
  return true;
}

// No other entity refers to a user, so erasing the entry is enough.
bool UserDatabase::DeleteUser(const VUnicodeString& name) {
  if (!UserExists(name)) return false;
  entries_.erase(ToKey(name));
  isModified_ = true;
  return true;
}

bool UserDatabase::DeleteGroup(const VUnicodeString& name) {
  if (!GroupExists(name) || IsAllUsersGroupName(name)) return false;
  // A copy, because the next line destroys the group, and the loop still needs its identifier.
  const VSecurityIdentifier group = GetGroup(name)->GetSecurityIdentifier();
  entries_.erase(ToKey(name));
  // Without this, users would keep an identifier that no group has, and FormatGroupNames would
  // find no name for it.
  for (auto& [key, entry] : entries_) {
    if (auto* user = std::get_if<UserDatabaseUser>(&entry.entity)) user->RemoveGroup(group);
  }
  isModified_ = true;
  return true;
}

// Counts as a change. Read, which begins with this, therefore resets isModified_ afterwards.
void UserDatabase::Clear() {
  entries_.clear();
  Enter(MakeAllUsersGroup());
  isModified_ = true;
}

// ---- Memberships ----

bool UserDatabase::AddGroupMember(const VUnicodeString& group, const VUnicodeString& user,
                                  IReportMessageParams& error) {
  const UserDatabaseGroup* joined = GetGroup(group, &error);
  if (!joined || !GetUser(user, &error)) return false;
  // AddGroup returns false for a member, so joining twice doesn't mark the database as modified.
  if (GetEditableUser(user).AddGroup(joined->GetSecurityIdentifier())) isModified_ = true;
  return true;
}

bool UserDatabase::RemoveGroupMember(const VUnicodeString& group, const VUnicodeString& user) {
  const UserDatabaseGroup* left = GetGroup(group);
  if (!left || !UserExists(user)) return false;
  if (GetEditableUser(user).RemoveGroup(left->GetSecurityIdentifier())) isModified_ = true;
  return true;
}

// The members come in the order of their lower-cased names, not in that of the file.
std::vector<const UserDatabaseUser*> UserDatabase::GetMembers(
    const UserDatabaseGroup& group) const {
  std::vector<const UserDatabaseUser*> members;
  for (const auto& [key, entry] : entries_) {
    const auto* user = std::get_if<UserDatabaseUser>(&entry.entity);
    if (user && user->IsMemberOf(group.GetSecurityIdentifier())) members.push_back(user);
  }
  return members;
}

// Names follow the order in which the user joined. A group that isn't in the database adds an
// empty name.
VUnicodeString UserDatabase::FormatGroupNames(const UserDatabaseUser& user,
                                              const VSecurityIdentifier& leftOut) const {
  VArray<VUnicodeString> names;
  for (const VSecurityIdentifier& group : user.GetGroups()) {
    if (group != leftOut) names.Add(NameFromSecurityIdentifier(group, false));
  }
  return VJoinStrings(names, L",");
}

// Collects all groups before it looks at any user, since a user's key may sort before that of its
// group. The built-in group is among them, so that membership survives.
void UserDatabase::RemoveUnknownGroups() {
  std::set<VSecurityIdentifier> known;
  for (const auto& [key, entry] : entries_) {
    const UserDatabaseEntity& entity = AsEntity(entry.entity);
    if (!entity.IsUser()) known.insert(entity.GetSecurityIdentifier());
  }
  for (auto& [key, entry] : entries_) {
    auto* user = std::get_if<UserDatabaseUser>(&entry.entity);
    if (!user) continue;
    // Loops over a copy, because RemoveGroup erases from the very vector that GetGroups refers to.
    for (const VSecurityIdentifier& group : std::vector(user->GetGroups())) {
      if (!known.contains(group)) user->RemoveGroup(group);
    }
  }
}
