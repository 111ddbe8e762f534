#pragma once

#include "config/accounts/UserDatabaseFile.h"
#include "config/profile/ProfileFilename.h"
#include "config/profile/SharedValue.h"

// The path of the internal user database, with the database itself. It is off until the
// configuration was read and says otherwise. A copy has a database of its own.
class ProfileUserDatabase : public ProfileFilename {
 public:
  ProfileUserDatabase(const wchar_t* name, const VUnicodeString& path);

  UserDatabaseFile& GetUserDatabase() { return database_.Change(); }
  const UserDatabaseFile& GetUserDatabase() const { return *database_; }

  void TakeDatabase(const ProfileUserDatabase& other) { database_ = other.database_; }
  // Reads the file; a failure is logged and leaves the database empty.
  void EnableDatabase(bool enabled);

  bool ParseConfigValue(const VString& text, IParser& parser,
                        IReportMessageParams& report) override;
  bool LoadFromKey(VProfileKey& key) override;
  bool IsModified() const override;  // the path, or what is in the database

 private:
  SharedValue<UserDatabaseFile> database_;
};
