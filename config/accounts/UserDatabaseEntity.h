#pragma once

#include <vector>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "config/accounts/VSecurityIdentifier.h"

// Which rules a name or text must follow. Existing ones may come from older versions, which
// accepted more.
enum class TextRules { New, Existing };

// What users and groups of the internal database have in common. A refused name or text leaves the
// entity as it was, with the reason in `error`.
class UserDatabaseEntity {
 public:
  bool IsUser() const { return isUser_; }

  const VUnicodeString& GetName() const { return name_; }
  bool SetName(const VUnicodeString& name, IReportMessageParams& error,
               TextRules rules = TextRules::New);

  const VSecurityIdentifier& GetSecurityIdentifier() const { return identifier_; }
  void SetSecurityIdentifier(const VSecurityIdentifier& identifier) { identifier_ = identifier; }

  bool operator==(const UserDatabaseEntity&) const = default;

 protected:
  explicit UserDatabaseEntity(bool isUser) : isUser_(isUser) {}

  const VUnicodeString& GetText() const { return text_; }
  bool SetText(const wchar_t* kind, const VUnicodeString& text, IReportMessageParams& error,
               TextRules rules);

 private:
  bool isUser_;
  VUnicodeString name_;
  VUnicodeString text_;  // a user's full name, or a group's description
  VSecurityIdentifier identifier_;
};

class UserDatabaseGroup : public UserDatabaseEntity {
 public:
  UserDatabaseGroup() : UserDatabaseEntity(false) {}

  const VUnicodeString& GetDescription() const { return GetText(); }
  bool SetDescription(const VUnicodeString& description, IReportMessageParams& error,
                      TextRules rules = TextRules::New) {
    return SetText(L"description", description, error, rules);
  }
};

class UserDatabaseUser : public UserDatabaseEntity {
 public:
  UserDatabaseUser() : UserDatabaseEntity(true) {}

  const VUnicodeString& GetFullName() const { return GetText(); }
  bool SetFullName(const VUnicodeString& fullName, IReportMessageParams& error,
                   TextRules rules = TextRules::New) {
    return SetText(L"full name", fullName, error, rules);
  }

  bool SetPassword(const VUnicodeString& password, IReportMessageParams& error);
  bool VerifyPassword(const VUnicodeString& password) const;
  // PasswordHash.h describes the hash.
  const VUnicodeString& GetPasswordHash() const { return passwordHash_; }
  void SetPasswordHash(const VUnicodeString& hash) { passwordHash_ = hash; }

  // The user's groups, each once, in the order in which the user joined them.
  const std::vector<VSecurityIdentifier>& GetGroups() const { return groups_; }
  bool IsMemberOf(const VSecurityIdentifier& group) const;
  bool AddGroup(const VSecurityIdentifier& group);     // false if the user is a member already
  bool RemoveGroup(const VSecurityIdentifier& group);  // false if the user is no member

  bool operator==(const UserDatabaseUser&) const = default;

 private:
  VUnicodeString passwordHash_{L"", StringMode::Secure};
  std::vector<VSecurityIdentifier> groups_;
};
