#include "config/items/ProfileUserDatabase.h"

#include "Library/VUtils/log/Report.h"
#include "config/accounts/UserDatabaseFile.h"

ProfileUserDatabase::ProfileUserDatabase(const wchar_t* name, const VUnicodeString& path)
    : ProfileFilename(name, path), database_(std::make_shared<UserDatabaseFile>()) {
  database_->SetEnabled(false);
  database_->SetPath(path);
}

void ProfileUserDatabase::EnableDatabase(bool enabled) {
  database_->SetEnabled(enabled);
  VReportMessageParams error;
  if (enabled && !database_->Load(error) && error.GetMessageId() != 0) {
    ReportMessage(topic::kError, error);
  }
}

bool ProfileUserDatabase::ParseConfigValue(const VString& text, IParser& parser,
                                           IReportMessageParams& report) {
  if (!ProfileFilename::ParseConfigValue(text, parser, report)) return false;
  database_->SetPath(GetValue());
  return true;
}

bool ProfileUserDatabase::LoadFromKey(VProfileKey& key) {
  if (!ProfileFilename::LoadFromKey(key)) return false;
  database_->SetPath(GetValue());
  return true;
}

bool ProfileUserDatabase::IsModified() const {
  return ProfileFilename::IsModified() || database_->IsModified();
}
