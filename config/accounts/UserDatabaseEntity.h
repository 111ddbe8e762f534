#pragma once

#include <vector>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "config/accounts/VSecurityIdentifier.h"

// Where a name or text comes from. The rules for input don't hold for what older versions wrote
// into a file.
enum class TextOrigin { Input, File };

// What users and groups of the internal database have in common. A refused name or text leaves the
// entity as it was, with the reason in `error`.
class UserDatabaseEntity {
 public:
  bool IsUser() const { return isUser_; }

  const VUnicodeString& GetName() const { return name_; }
  bool SetName(const VUnicodeString& name, IReportMessageParams& error,
               TextOrigin origin = TextOrigin::Input);

  const VSecurityIdentifier& GetSecurityIdentifier() const { return identifier_; }
  void SetSecurityIdentifier(const VSecurityIdentifier& identifier) { identifier_ = identifier; }

  bool operator==(const UserDatabaseEntity&) const = default;

 protected:
  explicit UserDatabaseEntity(bool isUser) : isUser_(isUser) {}

  const VUnicodeString& GetText() const { return text_; }
  bool SetText(const wchar_t* kind, const VUnicodeString& text, IReportMessageParams& error,
               TextOrigin origin);

 private:
  bool isUser_;
  VUnicodeString name_;
  VUnicodeString text_;
  VSecurityIdentifier identifier_;
};

class UserDatabaseGroup : public UserDatabaseEntity {
 public:
  UserDatabaseGroup() : UserDatabaseEntity(false) {}

  const VUnicodeString& GetDescription() const { return GetText(); }
  bool SetDescription(const VUnicodeString& description, IReportMessageParams& error,
                      TextOrigin origin = TextOrigin::Input) {
    return SetText(L"description", description, error, origin);
  }
};

class UserDatabaseUser : public UserDatabaseEntity {
 public:
  UserDatabaseUser() : UserDatabaseEntity(true) {}

  const VUnicodeString& GetFullName() const { return GetText(); }
  bool SetFullName(const VUnicodeString& fullName, IReportMessageParams& error,
                   TextOrigin origin = TextOrigin::Input) {
    return SetText(L"full name", fullName, error, origin);
  }

  bool SetPassword(const VUnicodeString& password, IReportMessageParams& error);
  bool VerifyPassword(const VUnicodeString& password) const;
  // As the file keeps it: see PasswordHash.h.
  const VUnicodeString& GetPasswordHash() const { return passwordHash_; }
  void SetPasswordHash(const VUnicodeString& hash) { passwordHash_ = hash; }

  // The groups it belongs to, each once, in the order in which it joined them.
  const std::vector<VSecurityIdentifier>& GetGroups() const { return groups_; }
  bool IsMemberOf(const VSecurityIdentifier& group) const;
  bool AddGroup(const VSecurityIdentifier& group);     // false when it is a member already
  bool RemoveGroup(const VSecurityIdentifier& group);  // false when it is none

  bool operator==(const UserDatabaseUser&) const = default;

 private:
  VUnicodeString passwordHash_{L"", StringMode::Secure};
  std::vector<VSecurityIdentifier> groups_;
};
