#pragma once

#include <memory>

#include "config/profile/ProfileFilename.h"

class UserDatabaseFile;

// The path of the internal user database, with the database itself. It is off until the
// configuration was read and says otherwise. A copy has a database of its own, made only when one
// of the two is changed: there are thousands of users, and copies for many sub-configurations.
class ProfileUserDatabase : public ProfileFilename {
 public:
  ProfileUserDatabase(const wchar_t* name, const VUnicodeString& path);

  UserDatabaseFile& GetUserDatabase();
  const UserDatabaseFile& GetUserDatabase() const { return *database_; }

  // Reads the file; a failure is logged and leaves the database empty.
  void EnableDatabase(bool enabled);

  bool ParseConfigValue(const VString& text, IParser& parser,
                        IReportMessageParams& report) override;
  bool LoadFromKey(VProfileKey& key) override;
  bool IsModified() const override;  // the path, or what is in the database

 private:
  std::shared_ptr<UserDatabaseFile> database_;
};
