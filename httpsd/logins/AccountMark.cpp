#include "httpsd/logins/AccountMark.h"

#include <shadow.h>

#include "CommonCrypto/Hasher.h"
#include "config/ServerConfig.h"
#include "config/accounts/UserDatabaseFile.h"

// Empty for accounts from a directory such as LDAP, and if the daemon may not read /etc/shadow. The
// mark then doesn't change with the password.
static VString ReadPasswordHash(const VString& account) {
  constexpr size_t kLongestLine = 16 * 1024;
  VString line("", StringMode::Secure);
  spwd storage;
  spwd* entry = nullptr;
  getspnam_r(account.c_str(), &storage, line.GetBuffer(kLongestLine), kLongestLine, &entry);
  return VString(entry ? entry->sp_pwdp : "", StringMode::Secure);
}

AccountMark GetAccountMark(const IUser& user) {
  VString text("", StringMode::Secure);
  if (user.IsInternalUser()) {
    const auto config = GetServerConfig();
    const UserDatabase& database = config->UserDatabaseFile.GetUserDatabase();
    text += VString(database.SecurityIdentifierFromName(user.GetUserName()).GetText());
    const UserDatabaseUser* const entry = database.GetUser(user.GetUserName());
    if (entry) text += VString(entry->GetPasswordHash());
  } else {
    text += VString(std::to_string(user.GetUid()).c_str());
    text += ReadPasswordHash(VString(user.GetAccountName()));
  }
  return ComputeSha256(text);
}
