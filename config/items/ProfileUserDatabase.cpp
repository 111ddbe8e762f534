#include "config/items/ProfileUserDatabase.h"

#include "Library/VUtils/log/Report.h"

ProfileUserDatabase::ProfileUserDatabase(const wchar_t* name, const VUnicodeString& path)
    : ProfileFilename(name, path) {
  GetUserDatabase().SetEnabled(false);
  GetUserDatabase().SetPath(path);
}

void ProfileUserDatabase::EnableDatabase(bool enabled) {
  UserDatabaseFile& database = GetUserDatabase();
  database.SetEnabled(enabled);
  VReportMessageParams error;
  if (enabled && !database.Load(error) && error.GetMessageId() != 0) {
    ReportMessage(topic::kError, error);
  }
}

bool ProfileUserDatabase::ParseConfigValue(const VString& text, IParser& parser,
                                           IReportMessageParams& report) {
  if (!ProfileFilename::ParseConfigValue(text, parser, report)) return false;
  GetUserDatabase().SetPath(GetValue());
  return true;
}

bool ProfileUserDatabase::LoadFromKey(VProfileKey& key) {
  if (!ProfileFilename::LoadFromKey(key)) return false;
  GetUserDatabase().SetPath(GetValue());
  return true;
}

bool ProfileUserDatabase::IsModified() const {
  return ProfileFilename::IsModified() || database_->IsModified();
}
