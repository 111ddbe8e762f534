#pragma once

#include <functional>
#include <map>
#include <variant>
#include <vector>

#include "config/accounts/UserDatabaseEntity.h"

// The accounts that Tervox keeps beside those of the system. Users and groups share one space of
// names, in which letter case doesn't count. Every user belongs to the built-in group
// ALL_INTERNAL_USERS.
//
// Pointers to entities are valid until the next change. For an unknown name, functions return null
// or false, and put msg::EntityMissing into the report if one is given.
class UserDatabase {
 public:
  // The domain of its accounts: «<internal>\bob».
  static constexpr const wchar_t* kDomain = L"<internal>";

  // `newIdentifier` makes the identifier of each entity that is added.
  explicit UserDatabase(
      std::function<VSecurityIdentifier()> newIdentifier = VSecurityIdentifier::NewUnique);

  bool EntityExists(const VUnicodeString& name) const { return GetEntity(name) != nullptr; }
  bool UserExists(const VUnicodeString& name) const { return GetUser(name) != nullptr; }
  bool GroupExists(const VUnicodeString& name) const { return GetGroup(name) != nullptr; }
  const UserDatabaseEntity* GetEntity(const VUnicodeString& name,
                                      IReportMessageParams* error = nullptr) const;
  const UserDatabaseUser* GetUser(const VUnicodeString& name,
                                  IReportMessageParams* error = nullptr) const;
  const UserDatabaseGroup* GetGroup(const VUnicodeString& name,
                                    IReportMessageParams* error = nullptr) const;
  // All users and groups, the built-in one included, in the order in which a file is written.
  std::vector<const UserDatabaseEntity*> GetEntities() const;
  bool HasUsers() const;  // no program calls this yet

  bool CheckPassword(const VUnicodeString& name, const VUnicodeString& password) const;

  // The entity gets an identifier of its own. A name in use is refused with msg::EntityExists, also
  // as the new name in an update.
  bool AddUser(const UserDatabaseUser& user, IReportMessageParams& error);
  bool AddGroup(const UserDatabaseGroup& group, IReportMessageParams& error);
  // Takes the name, the full name and the password from `values`. Identifier and groups stay.
  bool UpdateUser(const VUnicodeString& oldName, const UserDatabaseUser& values,
                  IReportMessageParams& error);
  // No program calls this yet.
  bool UpdateGroup(const VUnicodeString& oldName, const UserDatabaseGroup& values,
                   IReportMessageParams& error);
  bool DeleteUser(const VUnicodeString& name);
  bool DeleteGroup(const VUnicodeString& name);
  void Clear();

  // True also when there was nothing to change.
  bool AddGroupMember(const VUnicodeString& group, const VUnicodeString& user,
                      IReportMessageParams& error);
  // No program calls this yet.
  bool RemoveGroupMember(const VUnicodeString& group, const VUnicodeString& user);
  // No program calls this yet.
  std::vector<const UserDatabaseUser*> GetMembers(const UserDatabaseGroup& group) const;
  // The names of a user's groups but one, with commas between them. No program calls this yet.
  VUnicodeString FormatGroupNames(const UserDatabaseUser& user,
                                  const VSecurityIdentifier& leftOut) const;

  // The built-in group can be neither changed nor deleted, and the file leaves it out.
  const UserDatabaseGroup& GetAllUsersGroup() const;
  static bool IsAllUsersGroupName(const VUnicodeString& name);

  // Whether the database has the account. An empty `domain` stands for kDomain, and becomes it if
  // the account is found.
  bool IsInternalAccount(const VUnicodeString& name, VUnicodeString& domain, bool usersOnly) const;
  // Empty for an unknown identifier.
  VUnicodeString NameFromSecurityIdentifier(const VSecurityIdentifier& identifier,
                                            bool qualified) const;
  // Takes names with and without a domain. The identifier of an unknown one is absent.
  VSecurityIdentifier SecurityIdentifierFromName(const VUnicodeString& name) const;

  // Whether the content was changed since the file was read or written.
  bool IsModified() const { return isModified_; }

 protected:
  using Entity = std::variant<UserDatabaseUser, UserDatabaseGroup>;

  // Adds an entity as it is. If there is one of its name, replaces that.
  void Enter(const Entity& entity);
  // Takes every user out of the groups that the database doesn't hold, so that the file, once it is
  // written again, names only groups that exist.
  void RemoveUnknownGroups();

  bool isModified_ = false;

 private:
  // An entity's place in a written file. The order is that of earlier versions, which kept entities
  // in a hash table and wrote them bucket by bucket, in each bucket the latest one first. No
  // program relies on it.
  struct Place {
    uint32_t bucket = 0;
    int64_t sequence = 0;
    auto operator<=>(const Place&) const = default;
  };
  struct Entry {
    Entity entity;
    Place place;
  };

  template <class T>
  const T* Find(const VUnicodeString& name, uint32_t kindWord, IReportMessageParams* error) const;
  UserDatabaseUser& GetEditableUser(const VUnicodeString& name);
  bool IsFree(const VUnicodeString& name, IReportMessageParams& error) const;
  bool Update(const VUnicodeString& oldName, const Entity& values, IReportMessageParams& error);

  std::function<VSecurityIdentifier()> newIdentifier_;
  std::map<VUnicodeString, Entry> entries_;  // by lower-cased name
  int64_t entered_ = 0;
};
