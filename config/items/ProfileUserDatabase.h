#pragma once

#include "config/accounts/UserDatabaseFile.h"
#include "config/profile/ProfileFilename.h"
#include "config/profile/SharedValue.h"

// The path of the internal user database, with the database itself. The database is off until the
// whole configuration was read and enables it. Copies of this option have a database of their own.
class ProfileUserDatabase : public ProfileFilename {
 public:
  ProfileUserDatabase(const wchar_t* name, const VUnicodeString& path);

  UserDatabaseFile& GetUserDatabase() { return database_.Change(); }
  const UserDatabaseFile& GetUserDatabase() const { return *database_; }

  // For sessions with a sub-configuration, which use the daemon's database.
  void ShareDatabaseOf(const ProfileUserDatabase& other) { database_ = other.database_; }
  // Switches the database on or off. Switching it on reads its file; if that fails, the failure is
  // logged and the database is empty. A missing file isn't logged.
  void EnableDatabase(bool enabled);

  bool ParseConfigValue(const VString& text, IParser& parser,
                        IReportMessageParams& report) override;
  bool LoadFromKey(VProfileKey& key) override;
  bool IsModified() const override;  // the path, or what is in the database

 private:
  SharedValue<UserDatabaseFile> database_;
};
