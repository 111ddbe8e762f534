#pragma once

#include <vector>

#include "config/accounts/IUserInfo.h"
#include "config/accounts/UserDatabaseEntity.h"

// A user as access lists will see it after the log-in.
class ListedUser : public IUserInfo {
 public:
  // `account` is the Unix account that the user works as; all internal users share one. If it or
  // its groups can't be found, the user is in no Unix group.
  explicit ListedUser(const VString& account, const UserDatabaseUser& internal = {});

  const VString& GetAccount() const { return account_; }

  bool MatchesUser(const VString& account) const override { return account == account_; }
  bool MatchesGroup(gid_t gid) const override;
  bool MatchesIdentifier(const VSecurityIdentifier& identifier) const override;

 private:
  VString account_;
  std::vector<gid_t> groups_;
  UserDatabaseUser internal_;
};
